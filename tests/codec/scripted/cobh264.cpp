// Hands out the test's own encoder through the creation entry and notes when it is destroyed.
class CodecEncoder;

extern "C" {

CodecEncoder* g_encoder = nullptr;  // the test's
bool g_destroyed = false;

int BrovCreateSVCEncoder(CodecEncoder** encoder) {
    *encoder = g_encoder;
    g_destroyed = false;
    return 0;
}

void BrovDestroySVCEncoder(CodecEncoder* encoder) {
    g_destroyed = encoder == g_encoder;
}
}
