// No code: see CMakeLists.txt.
