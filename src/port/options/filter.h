// The player's choice of the filter that scales the picture. For any thread.
#pragma once

#include <string>
#include <vector>

namespace qv {

// The choice saved at `path` becomes QV_FILTER, unless that is set. From now on every change is
// saved there and announced by a notice, also one made with the device's own key.
void LoadFilter(const std::string& path);

std::string CurrentFilter();
void SetFilter(const std::string& id);  // an unknown one is ignored

// As the settings panel lists and names them.
std::vector<std::string> FilterIds();
std::string FilterName(const std::string& id, const std::string& lang);

}  // namespace qv
