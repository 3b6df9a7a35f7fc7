/*
 * Judges flicker from eight changes of brightness between pictures. Process has Measure reduce a
 * picture to 64 by 8 logarithms, Compare turn two such grids into one change for each row, and
 * Flickers weigh the last eight changes, kept in a ring. OfEachPicture compares with the picture
 * of the call before and gives the raw verdict; Settled compares with the one the caller passes
 * along and sends the verdict through Settle. Setting the parameters starts the history anew.
 */
#include "FlickerMethod.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numeric>

#include "PictureFormat.h"

namespace {

constexpr float kLeastChange = 0.0015f;  // a picture; a coder leaves no more of lamps that swing by 2 %
constexpr float kLargestShare = 0.45f;   // of a single picture: cuts and switched lamps change all at once
constexpr float kLargestRest = 0.6f;     // of all changes together: fades go one way
constexpr float kLeastTurns = 0.7f;      // exposures that hunt take longer to turn
constexpr float kAboveMovement = 0.6f;
constexpr float kLargestUnevenness = 0.8f;
constexpr int kNeighbours = 3;  // rows on either side; a lamp's waves are longer
constexpr int kBlackLevel = 16;
constexpr int kYesAfter = 10;
constexpr size_t kHoldOffset = 40;  // in the settled version's configuration: milliseconds

}  // namespace

int32_t FlickerMethod::Init(const void* configuration) {
    return SetOption(VP_OPTION_FLICKER_PARAMETERS, configuration);
}

// The old changes stay in the ring but count for nothing: Flickers refuses until m_count has
// reached eight again.
void FlickerMethod::Forget() {
    m_last.reset();
    m_count = m_in_a_row = 0;
    m_quiet_ms = 0;
    m_flickering = false;
}

FlickerMethod::Brightness FlickerMethod::Measure(const VPPictureInfo& picture) {
    Brightness brightness{.width = picture.width, .height = picture.height};
    for (int row = 0; row < kRows; ++row) {
        // At 640 by 480 a cell is 80 pixels wide and 7 or 8 lines high, of which 4 are read.
        const int top = picture.height * row / kRows,
                  bottom = std::max(picture.height * (row + 1) / kRows, top + 1);
        for (int column = 0; column < kColumns; ++column) {
            const int left = picture.width * column / kColumns, right = picture.width * (column + 1) / kColumns;
            uint64_t sum = 0;
            uint32_t count = 0;
            for (int y = top; y < bottom; y += 2) {
                const uint8_t* line = picture.planes[0] + ptrdiff_t{y} * picture.strides[0];
                uint32_t part = 0;
                for (int x = left; x < right; ++x) part += line[x];
                sum += part;
                count += static_cast<uint32_t>(right - left);
            }
            // Without the black level, a lamp's factor is the same in dark and bright cells, and
            // its logarithm becomes an equal difference. The floor of 1 keeps the logarithm at 0
            // or above.
            const float mean = static_cast<float>(sum) / static_cast<float>(count) - kBlackLevel;
            brightness.cells[row][column] = std::log(std::max(mean, 1.0f));
        }
    }
    return brightness;
}

FlickerMethod::Change FlickerMethod::Compare(const Brightness& before, const Brightness& now) {
    Change change;
    for (int row = 0; row < kRows; ++row) {
        std::array<float, kColumns> columns;
        for (int i = 0; i < kColumns; ++i) columns[i] = now.cells[row][i] - before.cells[row][i];
        std::ranges::sort(columns);
        // With the middle two of eight, up to three columns in which something moves cannot pull
        // the row's change out of the range of the others.
        const float median = (columns[kColumns / 2 - 1] + columns[kColumns / 2]) / 2;
        change.rows[row] = median;
        // Half of the columns lie nearer to the median than this.
        change.movement += (columns[kColumns * 3 / 4] - columns[kColumns / 4]) / 2;
    }
    for (int row = 0; row < kRows; ++row) {
        const auto first = change.rows.begin() + std::max(row - kNeighbours, 0);
        const auto last = change.rows.begin() + std::min(row + kNeighbours + 1, kRows);
        const float mean = std::accumulate(first, last, 0.0f) / static_cast<float>(last - first);
        change.unevenness += std::abs(change.rows[row] - mean);
    }
    return change;
}

bool FlickerMethod::Flickers() const {
    if (m_count < kPictures) return false;
    std::array<float, kRows> sums{};
    float total = 0, largest = 0, turns = 0, movement = 0, unevenness = 0, rest = 0;
    for (int i = 0; i < kPictures; ++i) {  // from the oldest
        // Once the ring is full, m_count points at the oldest entry. That one is its own
        // predecessor and adds no turn.
        const Change& change = m_changes[(m_count + i) % kPictures];
        const Change& before = m_changes[(m_count + std::max(i - 1, 0)) % kPictures];
        float changed = 0;
        for (int row = 0; row < kRows; ++row) {
            changed += std::abs(change.rows[row]);
            turns += std::abs(change.rows[row] - before.rows[row]);
            sums[row] += change.rows[row];
        }
        total += changed;
        largest = std::max(largest, changed);
        movement += change.movement;
        unevenness += change.unevenness;
    }
    for (const float sum : sums) rest += std::abs(sum);
    // A row that changes by +a and -a in turn has a total of 8a, a rest of 0 and turns of 14a,
    // which suits both tests; a steady fade has a rest of 8a and no turns, and fails both.
    return total > kLeastChange * kPictures * kRows && largest < kLargestShare * total &&
           rest < kLargestRest * total && turns > kLeastTurns * total && total > kAboveMovement * movement &&
           unevenness < kLargestUnevenness * total;
}

int32_t FlickerMethod::Process(const VPPictureInfo* source, VPPictureInfo* previous) {
    const auto valid = [](const VPPictureInfo* picture) {
        return picture && picture->planes[0] && picture->width >= kColumns && picture->height >= kRows &&
               picture->strides[0] >= picture->width;
    };
    if (!valid(source) || (previous && !valid(previous))) return VP_RET_INVALID_PARAM;
    if (source->format != kVpI420) return VP_RET_INVALID_FORMAT;
    const Brightness now = Measure(*source);
    // The caller's previous picture replaces the remembered one; without it nothing is compared,
    // and the verdict rests on the changes already kept.
    if (m_version == Settled) m_last = previous ? std::optional(Measure(*previous)) : std::nullopt;
    // Cells of another size hold other lines.
    if (m_last && m_last->width == now.width && m_last->height == now.height)
        m_changes[m_count++ % kPictures] = Compare(*m_last, now);
    m_last = now;
    if (m_version == Settled) {
        Settle(Flickers(), source->elapsed);
    } else {
        m_flickering = Flickers();
    }
    return VP_RET_SUCCESS;
}

void FlickerMethod::Settle(bool flickers, uint32_t elapsed) {
    m_in_a_row = flickers ? m_in_a_row + 1 : 0;
    m_quiet_ms = flickers ? 0 : m_quiet_ms + elapsed;
    // With a usable previous picture each time, the eighth call after a reset can give the first
    // raw yes, so the seventeenth is the earliest to set this.
    if (m_in_a_row >= kYesAfter) m_flickering = true;
    // At 40 ms a picture and 4000 ms of hold, the 101st quiet one in a row clears it.
    if (m_quiet_ms > m_hold_ms) m_flickering = false;
}

int32_t FlickerMethod::SetOption(uint32_t option, const void* value) {
    if (option != VP_OPTION_FLICKER_PARAMETERS) return VP_RET_NOT_SUPPORTED;
    if (!value) return VP_RET_INVALID_PARAM;
    if (m_version == Settled) {
        // Reads four bytes at offset 40, so the configuration must be at least 44 bytes long.
        std::memcpy(&m_hold_ms, static_cast<const uint8_t*>(value) + kHoldOffset, sizeof(m_hold_ms));
    }
    Forget();
    return VP_RET_SUCCESS;
}

int32_t FlickerMethod::GetOption(uint32_t option, void* value) {
    if (option != VP_OPTION_FLICKER_VERDICT) return VP_RET_NOT_SUPPORTED;
    *static_cast<uint8_t*>(value) = m_flickering;
    return VP_RET_SUCCESS;
}
