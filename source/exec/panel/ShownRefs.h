// Checks refnums that a panel sends back. Panels show refnums but can't create any, so a refnum is
// only accepted while the panel shows it. Any other number might belong to something else in this
// engine. Use on the main thread.
#pragma once
#include "exec/panel/PanelData.h"
#include "types/core/variants/RefnumExchange.h"
#include "types/kinds/refnums/GivenRefs.h"
#include <optional>
#include <vector>

class ShownRefs final : public IRefnumExchange {
public:
    explicit ShownRefs(const OperateValue& value) : m_values{value} {}  // accepts the refnums of one element
    explicit ShownRefs(DSHeader* header);                               // accepts the refnums of the whole panel
    uint32_t Received(const TDR& refnumType, uint32_t refnum) override;

private:
    uint32_t Sent(const TDR& refnumType, uint32_t refnum) override { return m_shown->Add(refnumType, refnum), refnum; }
    void List();

    std::vector<OperateValue> m_values;
    std::optional<GivenRefs> m_shown;  // filled when the first refnum is received
};
