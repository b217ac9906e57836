// Panels show refnums, but nobody makes any there: what a panel sends back leads somewhere as long as the same one is shown. Another number
// would be that of something else in this engine. Main thread.
#pragma once
#include "exec/panel/PanelData.h"
#include "types/core/variants/RefnumExchange.h"
#include "types/kinds/refnums/GivenRefs.h"
#include <optional>
#include <vector>

class ShownRefs final : public IRefnumExchange {
public:
    explicit ShownRefs(const OperateValue& value) : m_values{value} {}  // of one element
    explicit ShownRefs(DSHeader* header);                               // of the whole panel
    uint32_t Received(const TDR& refnumType, uint32_t refnum) override;

private:
    uint32_t Sent(const TDR& refnumType, uint32_t refnum) override { return m_shown->Add(refnumType, refnum), refnum; }
    void List();

    std::vector<OperateValue> m_values;
    std::optional<GivenRefs> m_shown;  // listed for the first refnum
};
