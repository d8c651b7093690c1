// Decides which zones are connected and digs the connections: passages through the walls between
// touching zones, and tunnels between the two levels.

#include <algorithm>
#include <cmath>
#include <numeric>

#include "random_map/footprint.h"
#include "random_map/generator/state.h"
#include "random_map/template.h"

namespace qv::random_map {
namespace {

constexpr std::string_view kTunnelDown = "movement modifiers.Tunnel_Down";
constexpr std::string_view kTunnelUp = "movement modifiers.Tunnel_Up";

constexpr int32_t kStrongestGuard = 4;
constexpr int32_t kSeaLinkShore = 24;   // Zones with more shore than this may be joined by sea.
constexpr int32_t kTunnelOverlap = 15;  // And with more open cells above each other by a tunnel.

// Which zones the links have joined, over whatever zones lie between.
class Groups {
 public:
  Groups(int32_t zones, const std::vector<Link>& links) : parent_(zones) {
    std::iota(parent_.begin(), parent_.end(), 0);
    for (const Link& link : links) Join(link);
  }

  int32_t Find(int32_t z) {
    while (parent_[z] != z) z = parent_[z] = parent_[parent_[z]];
    return z;
  }
  // The second zone's root becomes the root of both groups, so group numbers got from Find hold
  // only until the next Join.
  void Join(const Link& link) { parent_[Find(link.zones[0])] = Find(link.zones[1]); }

 private:
  std::vector<int32_t> parent_;
};

// The positions of a list by ascending score; equal scores keep their order.
std::vector<size_t> ByScore(const std::vector<double>& score) {
  std::vector<size_t> order(score.size());
  std::iota(order.begin(), order.end(), size_t{0});
  std::stable_sort(order.begin(), order.end(),
                   [&](size_t a, size_t b) { return score[a] < score[b]; });
  return order;
}

}  // namespace

// The order matters: template links go first, JoinZones closes the gaps they leave, LinkFurther
// adds extras, and the tunnels come last because they group the caves by the links made before.
void Generator::MakeLinks() {
  const ZoneBorders borders = ZonePairs();
  if (tpl_ && !islands_) LinkByTemplate(borders);
  JoinZones(borders);
  LinkFurther(borders);
  if (levels_ == 2) MakeTunnels();
}

void Generator::LinkByTemplate(const ZoneBorders& borders) {
  for (const TemplateLink& wanted : tpl_->links) {
    // The borders are keyed with the smaller zone first, whichever way round the template names
    // the two.
    const auto border = borders.find(std::minmax(wanted.a, wanted.b));
    const std::string name =
        "template link " + tpl_->zones[wanted.a].id + "-" + tpl_->zones[wanted.b].id;
    Link link;
    // A wanted link that cannot be made is logged and not fatal, as JoinZones may still join the
    // zones by another way.
    if (border == borders.end()) {
      log.push_back(name + ": the zones do not border each other");
    } else if (!MakePassage(*border, link)) {
      log.push_back(name + ": no room for the passage");
    } else {
      link.strength = wanted.guard;
      links_.push_back(std::move(link));
    }
  }
}

// Makes the shortest links that join whatever is still apart. Those of two start zones come last.
void Generator::JoinZones(const ZoneBorders& borders) {
  std::vector<ZoneBorders::const_iterator> candidates;
  std::vector<double> weight;
  for (auto border = borders.begin(); border != borders.end(); ++border) {
    const auto [a, b] = border->first;
    if (ApartBySea(a, b)) continue;
    candidates.push_back(border);
    // Centres on the unit square are at most about 1.42 apart, so 10 puts pairs of start zones
    // behind all others.
    weight.push_back(Dist(centres_[a], centres_[b]) + (start_[a] && start_[b] ? 10 : 0));
  }
  Groups groups(zones(), links_);
  for (const size_t i : ByScore(weight)) {
    const auto [a, b] = candidates[i]->first;
    Link link;
    // The groups are asked first because MakePassage changes the map when it succeeds. When it
    // fails the groups stay apart, and a pair further down the list may join them.
    if (groups.Find(a) == groups.Find(b) || !MakePassage(*candidates[i], link)) continue;
    groups.Join(link);
    links_.push_back(std::move(link));
  }
}

// By chance, a second way by land or sea between zones that touch.
void Generator::LinkFurther(const ZoneBorders& borders) {
  std::vector<int32_t> shore(zones(), 0);
  for (int32_t z = 0; coast_ && z < zones(); ++z) shore[z] = Shore(z);
  for (const auto& border : borders) {
    const auto [a, b] = border.first;
    // MakePassage writes the zones in the order of the border's key, so the arrays can be compared
    // as they are.
    const std::array<int32_t, 2> link_zones{a, b};
    const bool linked = std::any_of(links_.begin(), links_.end(),
                                    [&](const Link& link) { return link.zones == link_zones; });
    if (ApartBySea(a, b) || linked || (start_[a] && start_[b])) continue;
    if (shore[a] > kSeaLinkShore && shore[b] > kSeaLinkShore && rng_.Real() < 0.6) {
      sea_links_.insert({a, b});
      continue;
    }
    if (tpl_) continue;
    Link link;
    // A pair that missed its sea link gets this chance too, 0.4 * 0.35 = 0.14 in all. The draw
    // comes first, since a passage once made stays dug.
    if (rng_.Real() < 0.35 && MakePassage(border, link)) links_.push_back(std::move(link));
  }
}

// The surface zones of an island map are joined by ships alone.
bool Generator::ApartBySea(int32_t a, int32_t b) const {
  return islands_ && ZoneLevel(a) == 0 && ZoneLevel(b) == 0;
}

bool Generator::MakePassage(const ZoneBorders::value_type& border, Link& out) {
  const auto& [key, cell_pairs] = border;
  const auto [a, b] = key;
  // Away from third zones, whose walls the passage could open.
  const auto clean = [&, a = a, b = b](Cell cell, int32_t radius) {
    for (int32_t dr = -radius; dr <= radius; ++dr) {
      for (int32_t dc = -radius; dc <= radius; ++dc) {
        const int32_t z = ZoneNb(cell, dr, dc);
        if (z != a && z != b) return false;
      }
    }
    return true;
  };
  std::vector<std::pair<Cell, Cell>> cand;
  // Radius 2 asks for a clean square of 5 by 5 around both cells; 3 by 3 is accepted only when no
  // pair on the border meets that.
  for (int32_t radius = 2; radius >= 1 && cand.empty(); --radius) {
    std::copy_if(
        cell_pairs.begin(), cell_pairs.end(), std::back_inserter(cand),
        [&](const auto& pair) { return clean(pair.first, radius) && clean(pair.second, radius); });
  }

  const Pt mid{(centres_[a].x + centres_[b].x) * 0.5, (centres_[a].y + centres_[b].y) * 0.5};
  std::vector<double> score;
  for (const auto& [ca, cb] : cand) {
    score.push_back(Dist(Screen(ca), mid) + rng_.Uniform(0, 0.03));
  }
  for (const size_t i : ByScore(score)) {
    const auto [ca, cb] = cand[i];
    Cells corridor{ca, cb};
    // The step from cb to ca, carried on behind ca and reversed behind cb, makes the passage
    // straight: with ca at column 5 and cb at column 6 of a row, one end digs towards 4 and the
    // other towards 7.
    const int32_t dr = R(ca) - R(cb);
    const int32_t dc = C(ca) - C(cb);
    const std::array<Cell, 2> ends{Dig(ca, dr, dc, corridor), Dig(cb, -dr, -dc, corridor)};
    // Nothing has been written to the map yet, so a rejected pair leaves no trace. An end still in
    // the wall, or on a way already kept, is refused.
    if (state_[ends[0]] != FREE || state_[ends[1]] != FREE) continue;
    for (const Cell cell : corridor) state_[cell] = RES;
    out.zones = {a, b};
    out.ends = ends;
    out.corridor = std::move(corridor);
    // The guard stands on the side of the higher tier, or on b's when they are equal.
    out.guard = tier_[b] < tier_[a] ? ca : cb;
    return true;
  }
  return false;
}

// Follows a passage from a border cell into its zone, up to the first cell that is no wall.
Cell Generator::Dig(Cell from, int32_t dr, int32_t dc, Cells& corridor) const {
  constexpr int kLongest = 6;
  Cell cell = from;
  // Stopping after six steps or at another zone can leave `cell` in the wall, which MakePassage
  // refuses. A `from` that is no wall is returned at once.
  for (int i = 0; i < kLongest && state_[cell] == WALL; ++i) {
    const Cell next = Nb(cell, dr, dc);
    if (next == kNoCell || zone_[next] != zone_[from]) break;
    corridor.push_back(next);
    cell = next;
  }
  return cell;
}

void Generator::MakeTunnels() {
  // Not updated with the tunnels, so group numbers stay fixed and `joined` can be held against
  // `wanted` at the end.
  Groups groups(zones(), links_);
  std::vector<int32_t> caves;
  std::set<int32_t> wanted;
  for (int32_t z = 0; z < zones(); ++z) {
    if (ZoneLevel(z) != 1) continue;
    caves.push_back(z);
    wanted.insert(groups.Find(z));
  }
  rng_.Shuffle(caves);

  std::set<int32_t> joined;
  for (const int32_t uz : caves) {
    const int32_t group = groups.Find(uz);
    // Some caves get a way up of their own although their group has one.
    if (joined.contains(group) && rng_.Real() >= 0.6) continue;

    std::vector<int32_t> overlap(zones(), 0);
    for (const Cell cell : zone_cells_[uz]) {
      const Cell above = cell - area_;
      if (state_[cell] == FREE && state_[above] == FREE) ++overlap[zone_[above]];
    }
    std::vector<int32_t> surface(zones());
    std::iota(surface.begin(), surface.end(), 0);
    std::stable_sort(surface.begin(), surface.end(),
                     [&](int32_t a, int32_t b) { return overlap[a] > overlap[b]; });
    for (const int32_t sz : surface) {
      if (overlap[sz] <= kTunnelOverlap) break;
      Link link;
      if (!MakeTunnel(sz, uz, link)) continue;
      links_.push_back(std::move(link));
      joined.insert(group);
      break;
    }
  }
  if (joined.size() < wanted.size()) throw Failure{"the underground cannot be reached"};
}

bool Generator::MakeTunnel(int32_t sz, int32_t uz, Link& out) {
  const Footprint& down = Foot(kTunnelDown);
  const Footprint& up = Foot(kTunnelUp);

  Cells cand;
  double cr = 0;
  double cc = 0;
  for (const Cell cell : zone_cells_[uz]) {
    const Cell above = cell - area_;
    if (state_[cell] != FREE || zone_[above] != sz || state_[above] != FREE) continue;
    cand.push_back(cell);
    cr += R(cell);
    cc += C(cell);
  }
  if (cand.empty()) return false;
  cr /= static_cast<double>(cand.size());
  cc /= static_cast<double>(cand.size());

  std::vector<double> score;
  for (const Cell cell : cand) {
    const double dr = R(cell) - cr;
    const double dc = C(cell) - cc;
    score.push_back(std::sqrt(dr * dr + dc * dc) + rng_.Uniform(0, 4));
  }
  for (const size_t i : ByScore(score)) {
    // Both entrances are placed from the same corner, so that they lie above each other.
    const int32_t r0 = R(cand[i]) - down.w / 2;
    const int32_t c0 = C(cand[i]) - down.h / 2;
    Cells e0;
    Cells e1;
    if (!TryPlace(down, r0, c0, sz, e0)) continue;
    // The record is copied because placing the second entrance reuses `undo_`. On failure the two
    // are taken back in reverse order.
    const auto undo_down = undo_;
    const bool up_placed = TryPlace(up, r0, c0, uz, e1);
    if (!up_placed || e0.empty() || e1.empty()) {
      if (up_placed) Undo();
      undo_ = undo_down;
      Undo();
      continue;
    }
    objects.push_back(MakeObject(kTunnelDown, r0, c0, 0));
    objects.push_back(MakeObject(kTunnelUp, r0, c0, 1));
    // Every cell got from one entrance leads to every cell got from the other, in both directions.
    for (const Cell a : e0) {
      for (const Cell b : e1) {
        jumps_[a].push_back({b, true});
        jumps_[b].push_back({a, true});
      }
    }
    // The ends must follow the order of the zones, as MakeMainPaths pairs them by position.
    out.zones = {sz, uz};
    out.ends = {e0.front(), e1.front()};
    out.corridor.clear();
    out.guard = e1.front();
    return true;
  }
  return false;
}

void Generator::PlaceLinkGuards() {
  for (const Link& link : links_) {
    if (link.strength == 0) continue;
    const auto [a, b] = link.zones;
    // A positive strength is capped at 4. A negative one is worked out from the zones: 4 between
    // two start zones, else one above the higher tier and again at most 4, so tiers 1 and 2 give
    // 3.
    const int32_t level = link.strength > 0 ? std::min(link.strength, kStrongestGuard)
                          : start_[a] && start_[b]
                              ? kStrongestGuard
                              : std::min(kStrongestGuard, std::max(tier_[a], tier_[b]) + 1);
    objects.push_back(MakeMonster(level, link.guard));
    guards_[link.guard] = 1;
  }
}

}  // namespace qv::random_map
