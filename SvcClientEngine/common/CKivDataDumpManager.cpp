#include "CKivDataDumpManager.h"

#include <atomic>
#include <cerrno>
#include <initializer_list>
#include <set>

#include "KivGuarded.h"
#include "KivLasting.h"
#include "KivLog.h"
#include "KoTime.h"

namespace torva {

namespace {

std::atomic<uint32_t> g_flags{0};

KivGuarded<std::string>& Folder() {
    static KivLasting<KivGuarded<std::string>> folder(".\\");
    return *folder;
}

KivGuarded<std::set<std::string>>& TakenPaths() {
    static KivLasting<KivGuarded<std::set<std::string>>> paths;
    return *paths;
}

bool Open(CKivDataDumpFile& file, const char* mode) {
    if (file.data && file.info) return true;
    const std::string data_name = file.path + "_dump.data";
    file.data = KivOpenFile(data_name, mode);
    if (!file.data) {
        KivLogEvery(100, 0, "CKivDataDumpManager::OpenDataDumpFile DataFileName=", data_name, " error=", errno);
        return false;
    }
    const std::string info_name = file.path + "_dump.info";
    file.info = KivOpenFile(info_name, mode);
    if (!file.info) {
        KivLogEvery(100, 0, "CKivDataDumpManager::OpenDataDumpFile AdditionalInforFileName=", info_name,
                    " error=", errno);
        return false;
    }
    return true;
}

void WriteInfo(CKivDataDumpFile& file, std::initializer_list<uint32_t> words,
               std::span<const KivDumpBlob> blobs) {
    std::fwrite(words.begin(), sizeof(uint32_t), words.size(), file.info.get());
    for (const KivDumpBlob& blob : blobs) std::fwrite(blob.data, 1, blob.length, file.info.get());
    std::fflush(file.info.get());
}

}  // namespace

CKivDataDumpFile::~CKivDataDumpFile() {
    TakenPaths().Use([this](auto& paths) { paths.erase(path); });
}

void CKivDataDumpManager::SetDataDumpFlag(uint32_t mask) {
    g_flags.store(mask, std::memory_order_relaxed);
}

uint32_t CKivDataDumpManager::IsDataDumpFlagSet(uint32_t bits) {
    return g_flags.load(std::memory_order_relaxed) & bits;
}

void CKivDataDumpManager::ClearDataDumpFlag(uint32_t bits) {
    g_flags.fetch_and(~bits, std::memory_order_relaxed);
}

KivResult CKivDataDumpManager::SetDataDumpPath(std::string_view folder) {
    if (folder.empty()) return ZEL_E_INVALIDARG;
    std::string stored(folder);
    if (stored.back() != '/' && stored.back() != '\\') stored += '/';
    Folder().Set(stored);
    return ZEL_S_OK;
}

std::string_view CKivDataDumpManager::GetDataDumpPrefix() {
    if (IsDataDumpFlagSet(KIV_DUMP_NAME_SHARE)) return "share_";
    return IsDataDumpFlagSet(KIV_DUMP_NAME_SVS) ? "svs_" : "";
}

KivResult CKivDataDumpManager::OpenDataDumpFile(std::string_view name, std::unique_ptr<CKivDataDumpFile>* out) {
    if (name.empty() || !out) return ZEL_E_INVALIDARG;
    out->reset();
    auto file = std::make_unique<CKivDataDumpFile>();
    std::string path = Folder().Get().append(GetDataDumpPrefix()).append(name);
    const bool is_free = TakenPaths().Use([&](auto& paths) { return paths.insert(path).second; });
    if (!is_free) path += "_" + std::to_string(reinterpret_cast<uintptr_t>(file.get()));
    file->path = std::move(path);
    if (!Open(*file, "wb")) return ZEL_E_POINTER;
    *out = std::move(file);
    return ZEL_S_OK;
}

KivResult CKivDataDumpManager::CloseDataDumpFile(std::unique_ptr<CKivDataDumpFile>* file) {
    if (!file || !*file) return ZEL_E_INVALIDARG;
    file->reset();
    return ZEL_S_OK;
}

KivResult CKivDataDumpManager::WriteDataDump(CKivDataDumpFile* file, const uint8_t* data, uint32_t size,
                                             std::span<const KivDumpBlob> blobs) {
    return WriteDataDumpRows(file, data, 1, size, size, blobs);
}

KivResult CKivDataDumpManager::WriteDataDumpRows(CKivDataDumpFile* file, const uint8_t* data, uint32_t rows,
                                                 uint32_t row_size, uint32_t stride,
                                                 std::span<const KivDumpBlob> blobs) {
    if (!data || rows == 0 || row_size == 0) return ZEL_E_INVALIDARG;
    if (!file || !Open(*file, "ab")) return ZEL_E_POINTER;
    for (uint32_t row = 0; row < rows; ++row) {
        std::fwrite(data + size_t{row} * stride, 1, row_size, file->data.get());
    }
    std::fflush(file->data.get());
    if (!blobs.empty()) {
        WriteInfo(*file, {file->frame_index, static_cast<uint32_t>(KivNowMs()), rows * row_size}, blobs);
    }
    ++file->frame_index;
    return ZEL_S_OK;
}

KivResult CKivDataDumpManager::WriteDataDumpInfo(CKivDataDumpFile* file, std::span<const KivDumpBlob> blobs) {
    if (!file || !Open(*file, "ab")) return ZEL_E_POINTER;
    if (!blobs.empty()) WriteInfo(*file, {file->frame_index, static_cast<uint32_t>(KivNowMs())}, blobs);
    ++file->frame_index;
    return ZEL_S_OK;
}

}  // namespace torva
