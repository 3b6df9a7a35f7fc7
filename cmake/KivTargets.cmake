# How this project's targets are made. A folder is a library: its sources are whatever lies in it, its only
# public include path is the folder itself, and DEPENDS says what it may know. STANDIN: only those who depend on
# kiv_standins see its headers, which the engine never does.

option(KIV_BENCH "Build the benchmarks" OFF)
option(KIV_FUZZ "Build the fuzz targets (clang)" OFF)
set(KIV_SANITIZE "" CACHE STRING "Sanitizers for everything, as -fsanitize= takes them")

find_package(Threads REQUIRED)

add_library(kiv_build INTERFACE)
target_compile_options(kiv_build INTERFACE -Wall -Wextra -Woverloaded-virtual -Werror)
if(NOT WIN32)  # whose interfaces have public destructors
    target_compile_options(kiv_build INTERFACE -Wnon-virtual-dtor)
endif()
# gcc 12 warns of its own strings and vectors when it optimises fully.
target_compile_options(kiv_build INTERFACE
    "$<$<CONFIG:Release>:-Wno-restrict;-Wno-array-bounds;-Wno-stringop-overflow;-Wno-stringop-overread;-Wno-maybe-uninitialized>")
target_link_libraries(kiv_build INTERFACE Threads::Threads)
if(KIV_SANITIZE)
    add_compile_options(-fsanitize=${KIV_SANITIZE} -fno-sanitize-recover=all -fno-omit-frame-pointer)
    add_link_options(-fsanitize=${KIV_SANITIZE})
endif()
if(KIV_FUZZ)
    add_compile_options(-fsanitize=fuzzer-no-link)
endif()

function(kiv_library name)
    cmake_parse_arguments(ARG "SHARED;STANDIN" "" "DEPENDS;PRIVATE_DEPENDS" ${ARGN})
    file(GLOB sources CONFIGURE_DEPENDS *.cpp)
    if(NOT sources)
        add_library(${name} INTERFACE)
        target_include_directories(${name} INTERFACE ${CMAKE_CURRENT_SOURCE_DIR})
        target_link_libraries(${name} INTERFACE ${ARG_DEPENDS})
        return()
    endif()
    if(ARG_SHARED AND NOT WIN32)
        add_library(${name} SHARED ${sources})
    else()
        add_library(${name} STATIC ${sources})
    endif()
    if(ARG_STANDIN)
        target_include_directories(kiv_standins INTERFACE ${CMAKE_CURRENT_SOURCE_DIR})
        target_link_libraries(${name} PRIVATE kiv_standins)
    else()
        target_include_directories(${name} PUBLIC ${CMAKE_CURRENT_SOURCE_DIR})
    endif()
    target_link_libraries(${name} PUBLIC ${ARG_DEPENDS} PRIVATE kiv_build ${ARG_PRIVATE_DEPENDS})
endfunction()

# Source files of stand-ins that do little but work on pixels. The thread sanitizer would take a call for each byte;
# the engine's own accesses to the same pictures tell it enough.
function(kiv_pixel_loops)
    if(KIV_SANITIZE STREQUAL "thread")
        set_source_files_properties(${ARGN} PROPERTIES COMPILE_OPTIONS -fno-sanitize=thread)
    endif()
endfunction()

# A library that is found and loaded by its file name while the program runs.
function(kiv_module name file)
    cmake_parse_arguments(ARG "" "" "DEPENDS" ${ARGN})
    file(GLOB sources CONFIGURE_DEPENDS *.cpp)
    add_library(${name} MODULE ${sources})
    target_link_libraries(${name} PRIVATE kiv_build ${ARG_DEPENDS})
    get_filename_component(stem ${file} NAME_WLE)
    get_filename_component(ending ${file} LAST_EXT)
    get_filename_component(folder ${file} DIRECTORY)
    set_target_properties(${name} PROPERTIES PREFIX "" OUTPUT_NAME ${stem} SUFFIX ${ending}
        LIBRARY_OUTPUT_DIRECTORY ${CMAKE_LIBRARY_OUTPUT_DIRECTORY}/${folder})
endfunction()

# One test binary for each folder. THREADS: its tests run under the thread sanitizer too. NEEDS names targets that the
# tests load or start while they run. SERIAL names suites that the thread sanitizer would only make slow: what they look
# at is done by one thread, or by threads that other suites try.
function(kiv_test name)
    cmake_parse_arguments(ARG "THREADS" "" "DEPENDS;NEEDS;SERIAL" ${ARGN})
    file(GLOB sources CONFIGURE_DEPENDS *.cpp)
    if(NOT sources)
        return()
    endif()
    add_executable(${name}_test ${sources})
    target_link_libraries(${name}_test PRIVATE kiv_build ${ARG_DEPENDS} GTest::gtest_main)
    if(ARG_NEEDS)
        add_dependencies(${name}_test ${ARG_NEEDS})
    endif()
    set(label ${name})
    if(ARG_THREADS)
        set(label threads)
        add_dependencies(thread_tests ${name}_test)
    endif()
    set(script ${CMAKE_CURRENT_BINARY_DIR}/${name}_suites.cmake)
    file(GENERATE OUTPUT ${script} CONTENT "\
set(name ${name})
set(program [==[$<TARGET_FILE:${name}_test>]==])
set(label ${label})
set(serial ${ARG_SERIAL})
set(folder [==[${CMAKE_CURRENT_BINARY_DIR}]==])
include([==[${PROJECT_SOURCE_DIR}/cmake/SuiteTests.cmake]==])
")
    set_property(DIRECTORY APPEND PROPERTY TEST_INCLUDE_FILES ${script})
endfunction()

# One program for each source file of the folder. NEEDS as for tests.
function(kiv_programs)
    cmake_parse_arguments(ARG "" "" "DEPENDS;NEEDS" ${ARGN})
    file(GLOB sources CONFIGURE_DEPENDS *.cpp)
    foreach(source ${sources})
        get_filename_component(name ${source} NAME_WE)
        add_executable(${name} ${source})
        target_link_libraries(${name} PRIVATE kiv_build ${ARG_DEPENDS})
        if(ARG_NEEDS)
            add_dependencies(${name} ${ARG_NEEDS})
        endif()
    endforeach()
endfunction()
