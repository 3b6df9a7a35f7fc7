#include "MediaFoundation.h"

HRESULT MFCreateSourceReaderFromMediaSource(IMFMediaSource* source, IMFAttributes* attributes,
                                            IMFSourceReader** reader) {
    return MediaFoundation::CreateSourceReader(source, attributes, reader);
}
HRESULT MFCreateSourceReaderFromURL(LPCWSTR url, IMFAttributes*, IMFSourceReader** reader) {
    return MediaFoundation::CreateFileReader(url, reader);
}
