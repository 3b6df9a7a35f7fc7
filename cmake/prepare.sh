# Installs what a fresh Debian machine lacks. Sourced by ./test, ./run and .ci/run.

install_missing() {
    local missing=() package
    for package; do
        dpkg-query -W -f='${Status}' "$package" 2>/dev/null | grep -q 'ok installed' || missing+=("$package")
    done
    [ ${#missing[@]} -gt 0 ] || return 0
    local as_root=()
    [ "$(id -u)" = 0 ] || as_root=(sudo)
    "${as_root[@]}" apt-get update -q
    DEBIAN_FRONTEND=noninteractive "${as_root[@]}" apt-get install -y -q --no-install-recommends "${missing[@]}"
}

install_missing g++ cmake ninja-build ccache pkg-config \
    libgtest-dev libbenchmark-dev \
    libx264-dev libavcodec-dev libavformat-dev libswscale-dev libaom-dev libdav1d-dev libyuv-dev \
    libmfx-dev libpng-dev libgif-dev libjpeg62-turbo-dev libturbojpeg0-dev \
    libtesseract-dev tesseract-ocr-eng

# build_preset NAME [OPTION...]: configures once, then builds what changed.
build_preset() {
    local log; log=$(mktemp)
    cmake --preset "$1" >"$log" 2>&1 || { cat "$log"; return 1; }
    rm -f "$log"
    cmake --build --preset "$@"
}
