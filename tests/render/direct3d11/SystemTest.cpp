/*
 * Checks that the Direct3D 11 beneath these tests refuses wrong use, so that such use by the
 * engine shows up as a failed test. Each test makes objects directly on a device of its own,
 * without a drawer, and compares the results with the rules of the platform. They cover the
 * resizing of swap chains, the making and mapping of textures, and the loading of programs.
 */
#include "Direct3D11Test.h"
#include "KivGraphicsDevice.h"
#include "KivSystemObject.h"
#include "VideoPrograms.h"

using namespace torva;

namespace kivtest {
namespace {

// What the system's documentation forbids must fail here too, or nobody notices that the engine does it.
class Direct3D11System : public Direct3D11Test {
protected:
    ~Direct3D11System() override { m_made = {}; }

    ID3D11Device& GetDevice() const { return *m_made.device; }
    // The defaults describe a plain texture that is bound to nothing and closed to the processor,
    // so a table entry names just what differs.
    struct Wanted {
        UINT width, height;
        DXGI_FORMAT format;
        D3D11_USAGE usage = D3D11_USAGE_DEFAULT;
        UINT bind = 0;
        UINT access = 0;
    };
    // Makes a texture with one level, one slice and one sample per pixel.
    HRESULT MakeTexture(const Wanted& wanted, KivPtr<ID3D11Texture2D>& texture) const {
        const D3D11_TEXTURE2D_DESC description{
            wanted.width, wanted.height, 1, 1, wanted.format, {1, 0}, wanted.usage,
            wanted.bind,  wanted.access, 0};
        return GetDevice().CreateTexture2D(&description, nullptr, texture.Out());
    }

    KivGraphicsDevice m_made = KivCreateGraphicsDevice(nullptr);
};

TEST_F(Direct3D11System, BuffersInUseKeepTheirSize) {
    const KivPtr<IDXGIFactory1> factory = KivCreateAdapterList();
    DXGI_SWAP_CHAIN_DESC description{};
    description.BufferDesc.Format = DXGI_FORMAT_R8G8B8A8_UNORM;
    // Width and height stay zero, which lets the size come from the window.
    description.SampleDesc.Count = description.BufferCount = 1;
    description.OutputWindow = m_window;
    description.Windowed = TRUE;
    KivPtr<IDXGISwapChain> chain;
    ASSERT_EQ(factory->CreateSwapChain(m_made.device.Get(), &description, chain.Out()), S_OK);
    const auto resize = [&] { return chain->ResizeBuffers(1, 20, 20, DXGI_FORMAT_R8G8B8A8_UNORM, 0); };
    EXPECT_EQ(resize(), S_OK);
    KivPtr<ID3D11Texture2D> buffer;
    KivPtr<ID3D11RenderTargetView> view;
    ASSERT_EQ(chain->GetBuffer(0, IID_ID3D11Texture2D, KivOut(buffer)), S_OK);
    ASSERT_EQ(GetDevice().CreateRenderTargetView(buffer.Get(), nullptr, view.Out()), S_OK);
    ID3D11RenderTargetView* const target = view.Get();
    m_made.context->OMSetRenderTargets(1, &target, nullptr);
    // The view still holds the buffer, so giving back this reference is not enough.
    buffer.Reset();
    EXPECT_EQ(resize(), DXGI_ERROR_INVALID_CALL);
    view.Reset();
    EXPECT_EQ(resize(), DXGI_ERROR_INVALID_CALL) << "it is still bound";
    // Unbinding drops the last reference, the one that the context held. ResizeBuffers works only
    // once nothing refers to the buffers.
    m_made.context->OMSetRenderTargets(0, nullptr, nullptr);
    EXPECT_EQ(resize(), S_OK);
}

TEST_F(Direct3D11System, TexturesAreWhatTheyWereMadeFor) {
    KivPtr<ID3D11Texture2D> texture;
    // Among them are a side of zero, one beyond the limit of 16384, odd sides where neighbouring
    // pixels share colours, reading by the processor from a default texture, and a staging texture
    // that is to be bound. YUY2 shares colours across only, so just its width matters.
    constexpr Wanted kRefused[] = {
        {0, 16, DXGI_FORMAT_R8_UNORM},
        {16385, 16, DXGI_FORMAT_R8_UNORM},
        {15, 16, DXGI_FORMAT_NV12},
        {16, 15, DXGI_FORMAT_NV12},
        {15, 16, DXGI_FORMAT_YUY2},
        {16, 16, DXGI_FORMAT_R32G32_FLOAT},
        {16, 16, DXGI_FORMAT_R8_UNORM, D3D11_USAGE_DEFAULT, 0, D3D11_CPU_ACCESS_READ},
        {16, 16, DXGI_FORMAT_R8_UNORM, D3D11_USAGE_STAGING, D3D11_BIND_SHADER_RESOURCE, D3D11_CPU_ACCESS_READ},
    };
    // The message is the index of the entry in the table.
    for (const Wanted& wanted : kRefused)
        EXPECT_EQ(MakeTexture(wanted, texture), E_INVALIDARG) << &wanted - kRefused;

    ASSERT_EQ(
        MakeTexture({16, 16, DXGI_FORMAT_R8_UNORM, D3D11_USAGE_STAGING, 0, D3D11_CPU_ACCESS_READ}, texture),
        S_OK);
    D3D11_MAPPED_SUBRESOURCE mapped{};
    const auto map = [&](D3D11_MAP access) {
        return m_made.context->Map(texture.Get(), 0, access, 0, &mapped);
    };
    EXPECT_EQ(map(D3D11_MAP_READ_WRITE), E_INVALIDARG) << "it is for reading";
    EXPECT_EQ(map(D3D11_MAP_READ), S_OK);
    // Rows lie further apart than their 16 bytes, so code that takes the width for the pitch gets
    // a wrong picture here.
    EXPECT_GT(mapped.RowPitch, 16u);
    EXPECT_EQ(map(D3D11_MAP_READ), E_INVALIDARG) << "it is mapped";
    KivPtr<ID3D11ShaderResourceView> view;
    // A view for programs needs D3D11_BIND_SHADER_RESOURCE, which a staging texture cannot have.
    EXPECT_EQ(GetDevice().CreateShaderResourceView(texture.Get(), nullptr, view.Out()), E_INVALIDARG);
}

TEST_F(Direct3D11System, ProgramsMustBeWholeAndGetWhatTheyRead) {
    KivPtr<ID3D11PixelShader> pixel_program;
    KivPtr<ID3D11VertexShader> vertex_program;
    EXPECT_EQ(GetDevice().CreatePixelShader(kShowNV12, sizeof(kShowNV12), nullptr, pixel_program.Out()), S_OK);
    // The same bytes are a whole program, but of the wrong kind.
    EXPECT_EQ(GetDevice().CreateVertexShader(kShowNV12, sizeof(kShowNV12), nullptr, vertex_program.Out()),
              E_INVALIDARG);
    std::vector<uint32_t> broken(std::begin(kShowNV12), std::end(kShowNV12));
    for (size_t i = 0; i < broken.size(); ++i) {  // wherever it is damaged, it is read within its bounds
        // The result with a damaged word is not compared, as some damage may go unnoticed; the
        // call just has to return. The word is put back before the next call, so that one is
        // refused for its length alone, from 0 bytes up to one word short.
        const uint32_t word = std::exchange(broken[i], 0xFFFFFFFF);
        GetDevice().CreatePixelShader(broken.data(), broken.size() * 4, nullptr, pixel_program.Out());
        broken[i] = word;
        EXPECT_EQ(GetDevice().CreatePixelShader(broken.data(), i * 4, nullptr, pixel_program.Out()),
                  E_INVALIDARG);
    }
    // Describes the position alone, while the program also reads a place in the texture. A layout
    // must supply whatever the program reads.
    const D3D11_INPUT_ELEMENT_DESC position{
        "POSITION", 0, DXGI_FORMAT_R32G32B32_FLOAT, 0, 0, D3D11_INPUT_PER_VERTEX_DATA, 0};
    KivPtr<ID3D11InputLayout> layout;
    EXPECT_EQ(GetDevice().CreateInputLayout(&position, 1, kPlaceCorner, sizeof(kPlaceCorner), layout.Out()),
              E_INVALIDARG)
        << "nobody gives it the place in the texture";
}

}  // namespace
}  // namespace kivtest
