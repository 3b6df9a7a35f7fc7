extern "C" int GetAnswer() {
    return 42;
}
