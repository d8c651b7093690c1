#!/usr/bin/env python3
"""The objects, heroes and artifacts of the sample title: all that random maps are made of.

    catalogue.py FOLDER

writes them alone, for tests, as FOLDER/Data/varnholt.qvr, FOLDER/Data/updates.qvr and
FOLDER/varnholt.exe: a footprint for every object that the generator places, obstacles and
decorations of every sort, cave walls, heroes, artifacts, and an executable with the portrait table.

The contents are frozen. Which object a random draw picks depends on them, so any change here
changes every generated map and with it every map digest that the tests know. That is why the script
checks its own output against FROZEN and refuses to write anything else.
"""

import hashlib
import pathlib
import struct
import sys

from formats import archive, table

FROZEN = "a3012a4435d05cc2226e2263763186c020e11f69a5a3859798d4ba4c3e0f8340"

# Footprints. On the map a footprint's first coordinate runs along the rows and its second along the
# columns, so ROWSxCOLUMNS below is width by height in the resource.

# Where heroes enter an object, as cells around its rectangle.
ENTRIES = {
    "none": lambda w, h: [],
    "below": lambda w, h: [(w, h // 2)],
    "right": lambda w, h: [(w // 2, h)],
    "front": lambda w, h: [(w, h // 2), (w // 2, h)],
    "around": lambda w, h: ([(x, y) for x in range(w) for y in (-1, h)]
                            + [(x, y) for y in range(h) for x in (-1, w)]),
}


def parse_size(size):
    w, h = size.split("x")
    return int(w), int(h)


def bits(values):
    out = bytearray((len(values) + 7) // 8)
    for i, value in enumerate(values):
        out[i // 8] |= bool(value) << (i % 8)
    return bytes(out)


def footprint(version, size, entry, kind, subtype="", holes=()):
    """An object resource. `holes` are the cells of the rectangle that can be walked over."""
    w, h = parse_size(size)
    entries = ENTRIES[entry](w, h)
    out = struct.pack("<HB", version, 0)
    if version >= 3:
        out += struct.pack("<H", 1)
    out += struct.pack("<HH", w, h)
    out += bits([(x, y) not in holes for y in range(h) for x in range(w)])
    if version >= 3:
        # Marked sides: the upper side of each row and of the row after the last, then the same
        # for the left sides of the columns.
        upper, left = [False] * (w * (h + 1)), [False] * ((w + 1) * h)
        for x, y in entries:
            if 0 <= x < w:
                upper[max(y, 0) * w + x] = True
            else:
                left[max(x, 0) * h + y] = True
        out += bits(upper) + bits(left)
    else:
        out += bits([entry == "around"] * (w * h))
    if version >= 6:
        out += bytes((2 * w * (h + 1) + 7) // 8 + (2 * h * (w + 1) + 7) // 8 + (w + 1) * (h + 1))
    out += struct.pack("<H", 0)
    # Maps carry kind ids of their own in the first place; these show where one leaks through.
    for i, name in enumerate((kind, subtype, "")):
        out += struct.pack("<HH", (900 + i) if name else 0, len(name)) + name.encode("ascii")
    return out


# The objects that the generator places by name: category, models, rows x columns, entry, kind and,
# where it matters, the kind's subtype. Names are spelt as the game's archives spell them.
OBJECTS = [
    ("movement modifiers", ["Tunnel_Down"], "2x3", "front", "subterranean_gate", "down"),
    ("movement modifiers", ["Tunnel_Up"], "2x3", "below", "subterranean_gate", "up"),
    ("movement modifiers", ["Water Trough", "Rally Flag"], "1x1", "around", "movement_booster"),
    ("movement modifiers", ["Stables", "Barbarian's Camp", "Desert Hut"], "2x3", "below",
     "movement_booster"),
    ("movement modifiers", ["Winter Lodge", "Brimstone Lodge", "Wet Log Inn"], "2x2", "right",
     "movement_booster"),
    ("movement modifiers", ["Oasis"], "2x2", "around", "movement_booster"),
    ("movement modifiers", ["whirlpool"], "2x2", "none", "whirlpool"),
    ("movement modifiers", ["Lighthouse"], "2x2", "below", "lighthouse"),
    ("movement modifiers", ["Bridge.wood.L"], "2x1", "none", "bridge", "left"),
    ("movement modifiers", ["Bridge.wood.R"], "1x2", "none", "bridge", "right"),
    ("Random creatures", ["RandomLv1", "RandomLv2", "RandomLv3", "RandomLv4"], "1x1", "around",
     "random_monster"),
    ("mine", ["Crystal", "Gem", "Sulfur", "Alchemists Lab", "Sawmill", "ore pit", "Gold"], "2x3",
     "below", "mine"),
    ("mine", ["Crystal R", "Gem R", "Sulfur R", "Alchemists Lab R", "Sawmill R", "Ore Pit R",
              "Gold R"], "3x2", "right", "mine"),
    ("mine", ["Weekly.windmill"], "2x2", "below", "windmill"),
    ("mine", ["Weekly.Leprechaun", "Weekly.Imp Pit", "Weekly.Apprentice's Lab"], "2x2", "below",
     "weekly_material_generator"),
    ("mine", ["Weekly.Water Wheel", "Weekly.Crystal Pool", "Weekly.Miner's Guilds"], "3x2", "right",
     "weekly_material_generator"),
    ("Resources", ["Random Resource"], "1x1", "around", "random_material_pile"),
    ("Resources", ["Treasure Chest", "Traveler's backpack", "Mage's Chest"], "1x1", "around",
     "treasure"),
    ("Resources", ["Campfire"], "1x1", "around", "campfire"),
    ("Resources", ["Gold", "Wood", "Ore", "Gem", "Crystal", "Sulfur", "Mercury"], "1x1", "around",
     "material_pile"),
    ("Resources", ["Skeleton"], "1x1", "around", "corpse"),
    ("Resources", ["Medicine Wagon"], "1x2", "around", "medicine_wagon"),
    ("power ups", ["Fountain of Fortune", "Fountain of Strength", "Fountain of Vigor",
                   "Spring of Speed", "Pool of Power", "Fountain of Youth"], "1x1", "around",
     "fountain"),
    ("power ups", ["Sacred Fountain"], "2x2", "around", "fountain"),
    ("power ups", ["Ruby", "Emerald", "Opal", "Sapphire"], "1x1", "around", "magic_gem"),
    ("power ups", ["Tree of Knowledge"], "2x2", "below", "tree_of_knowledge"),
    ("Power Ups", ["Learning Stone"], "1x1", "around", "learning_stone"),
    ("power ups", ["Training Grounds"], "3x3", "below", "training_grounds"),
    ("power ups", ["Mercenary Camp"], "2x3", "below", "mercenary_camp"),
    ("power ups", ["arena_might", "arena_magic"], "3x3", "right", "coliseum"),
    ("power ups", ["Arena"], "3x3", "front", "arena"),
    ("power ups", ["Sphinx"], "3x2", "below", "sphinx"),
    ("Mana Rechargers", ["magic well", "magic spring", "Magic Fountain", "Magician's Pool"], "1x1",
     "around", "mana_recharger"),
    ("Mana Rechargers", ["Enchanted Lake", "Mana Vortex"], "2x2", "around", "mana_recharger"),
    ("moral-luck boosters", ["Adventurers Totem", "luck Stone"], "1x1", "around",
     "idol_of_fortune"),
    ("moral-luck boosters", ["Faerie Ring"], "1x1", "around", "faerie_ring"),
    ("moral-luck boosters", ["Clover Field"], "2x2", "around", "clover_field"),
    ("moral-luck boosters", ["Rainbow"], "1x2", "around", "rainbow"),
    ("moral-luck boosters", ["Temple of Light", "Temple of Nature", "Temple of Order",
                             "Temple of Chaos", "Temple of Darkness"], "2x2", "below", "temple"),
    ("moral-luck boosters", ["Random Temple"], "2x2", "below", "random_temple"),
    ("moral-luck boosters", ["Oyster"], "1x1", "none", "oyster"),
    ("Skill Enhancer", ["Library"], "2x3", "below", "school", "library"),
    ("Skill Enhancer", ["Witch's Hut"], "1x1", "around", "school", "witchs_hut"),
    ("Skill Enhancer", ["School of Magic"], "2x2", "right", "school", "school_of_magic"),
    ("Skill Enhancer", ["School of War"], "2x2", "below", "school", "school_of_war"),
    ("Skill Enhancer", ["Veteran's_Guild"], "2x2", "below", "school", "war_institute"),
    ("Skill Enhancer", ["beastmaster's hut"], "1x2", "below", "school", "beastmasters_hut"),
    ("Skill Enhancer", ["Magic University"], "3x3", "below", "school", "magic_university"),
    ("Skill Enhancer", ["War College"], "3x3", "right", "school", "war_college"),
    ("creature bank", ["Bandit Camp", "Lair", "Imp Cache", "Harpy Nest", "Griffin Nest"], "2x2",
     "below", "creature_bank"),
    ("creature bank", ["Keep", "Crypt", "Ruins", "Temple", "Magic Lamp"], "2x3", "below",
     "creature_bank"),
    ("creature bank", ["Graveyard", "Forest Glenn", "Red Dwarf Mines", "Faerie Ring"], "3x2",
     "right", "creature_bank"),
    ("creature bank", ["Dragon City", "Ivory Tower", "Labyrinth", "Pyramid"], "3x3", "front",
     "creature_bank"),
    ("creature bank", ["Derelict Ship", "Shipwreck", "Shipwreck 2"], "1x2", "none",
     "creature_bank"),
    ("creature bank", ["Pirate Islands"], "2x3", "none", "creature_bank"),
    ("creature generators", ["Random Creature 2x1"], "2x1", "below", "random_creature_dwelling"),
    ("creature generators", ["Random Creature 2x2"], "2x2", "below", "random_creature_dwelling"),
    ("creature generators", ["Random Creature 2x3"], "2x3", "right", "random_creature_dwelling"),
    ("creature generators", ["Random Creature 3x3"], "3x3", "below", "random_creature_dwelling"),
    ("artifacts", ["random artifact.Minor", "random artifact.Major", "random artifact.Treasure",
                   "random artifact.Item", "random artifact.Tome"], "1x1", "around",
     "random_artifact"),
    ("artifacts", ["random artifact.Potion"], "1x1", "around", "random_potion"),
    ("artifacts", ["random artifact.Staff"], "1x1", "around", "random_staff"),
    ("shrines", ["Random 1", "Random 2", "Random 3"], "1x1", "below", "random_shrine"),
    ("Scholars", ["Random Scholar"], "1x1", "around", "random_teacher"),
    ("Scholars", ["Combat", "Tactician", "Sorcerer", "Druid", "Priest", "Scholar", "Scout", "Noble",
                  "Lich"], "1x1", "around", "teacher"),
    ("castle", ["Random Town"], "5x5", "below", "random_town", "left"),
    ("castle", ["Random Town R"], "5x5", "right", "random_town", "right"),
    ("castle", ["Haven.Fort", "Academy.Fort", "Asylum.Fort"], "4x5", "below", "town", "left"),
    ("castle", ["Haven.Fort R", "Academy.Fort R", "Asylum.Fort R"], "5x4", "right", "town",
     "right"),
    ("castle", ["Necropolis.Fort", "Preserve.fort", "Stronghold.fort"], "4x3", "below", "town",
     "left"),
    ("castle", ["Necropolis.fort r", "Preserve.fort r", "Stronghold.fort r"], "3x4", "right",
     "town", "right"),
    ("miscellaneous", ["Sanctuary"], "2x2", "below", "sanctuary"),
    ("miscellaneous", ["Trading Post"], "2x3", "below", "trading_post"),
    ("miscellaneous", ["BlackSmith"], "2x2", "right", "blacksmith"),
    ("miscellaneous", ["tavern"], "2x2", "below", "tavern"),
    ("miscellaneous", ["Shipyard"], "2x3", "around", "shipyard"),
    ("miscellaneous", ["Shipyard R"], "3x2", "around", "shipyard"),
    ("miscellaneous", ["Obelisks.Gold", "Obelisks.Black", "Obelisks.Purple", "Obelisks.Orange",
                       "Obelisks.Brown", "Obelisks.Silver", "Obelisks.Bronze"], "1x1", "around",
     "obelisk"),
    ("Shroud Removers", ["Tower"], "1x1", "below", "tower"),
    ("Shroud Removers", ["Redwood Tree", "Spires of Ice"], "2x2", "below", "pathfinder"),
    ("Shroud Removers", ["Cartographer"], "2x2", "right", "cartographer"),
    ("water objects", ["flotsam"], "1x1", "none", "flotsam"),
    ("water objects", ["Sea Chest"], "1x1", "none", "treasure"),
    ("water objects", ["buoy"], "1x1", "none", "buoy"),
    ("water objects", ["Shipwreck Survivor"], "1x1", "none", "shipwreck_survivor"),
    ("water objects", ["Dolphin School"], "2x2", "none", "dolphin_school"),
]

# Scenery that blocks the way, each in the same four sizes; two are not square, so that a reader that
# takes rows for columns fails.
OBSTACLES = ["Trees.Pine", "Trees.Grass", "Rocks.Grass", "Mountains.Rough", "Rocks.Rough",
             "Trees.Dead", "Trees.Swamps", "Rocks.Swamp", "Rocks.Lava", "Mountains.Lava",
             "Trees.Snow", "Rocks.Snow", "Mountains.Snow", "Trees.Desert", "Rocks.Sand",
             "Mountains.Desert", "Shrubs.Cactus", "Mountains.Subterranean", "Rocks.Subterranean"]
OBSTACLE_SIZES = [("Small", "1x1"), ("Low", "1x2"), ("Broad", "2x2"), ("Long", "3x2")]

# Scenery that decorates: two pieces of each group, with their sizes and whether they block.
DECORATIONS = [
    ("Shrubs.Grass", ("1x1", False), ("2x1", False)),
    ("Shrubs.Rough", ("1x1", False), ("1x2", False)),
    ("Shrubs.Brush", ("1x1", False), ("2x2", False)),
    ("Shrubs.Vines", ("1x1", False), ("2x1", False)),
    ("Shrubs.Snow", ("1x1", False), ("1x2", False)),
    ("Shrubs.Snow Tufts", ("1x1", False), ("1x1", False)),
    ("Shrubs.Reeds", ("1x1", False), ("1x2", False)),
    ("Shrubs.Cattails", ("1x1", False), ("1x1", False)),
    ("Trees.Autumn", ("1x1", True), ("2x2", False)),
    ("Trees.Subterranean", ("1x1", True), ("2x1", True)),
    ("Farms.Green", ("2x3", False), ("3x3", False)),
    ("Farms.Snow", ("2x2", False), ("3x2", False)),
    ("Dunes.Sand", ("1x2", True), ("2x3", False)),
    ("Dunes.Snow", ("1x1", True), ("2x2", False)),
    ("Stumps", ("1x1", False), ("1x1", False)),
    ("Cracks-Holes.Lava", ("1x1", True), ("2x2", False)),
    ("Walls.Fence", ("1x1", True), ("1x1", True)),
    ("Walls.Regular", ("1x1", True), ("1x1", True)),
    ("Walls.Evil", ("1x1", True), ("1x1", True)),
    ("Water Objects.Lily Pads", ("1x1", False), ("2x2", False)),
    ("Water Objects.Kelp", ("1x1", False), ("1x2", False)),
    ("Rocks.Water", ("1x1", True), ("2x1", True)),
    ("Water Objects.Ice Flows", ("1x1", True), ("2x2", True)),
    ("Water Objects.Iceberg", ("2x2", True), ("3x2", True)),
]

# Heroes: name, class, sex, and their record in the executable's portrait table: its position and
# faction. The executable's word on the faction counts, as "Lockbane" shows.
HEROES = [
    ("Linden", "Priest", "Female", 3, 0), ("Edwin", "Knight", "Male", 0, 0),
    ("Quillon", "Knight", "Male", 1, 0), ("Harrowmere", "Priest", "", 2, 0),
    ("Ashgrove", "Lord", "Male", 4, 1), ("Belltower", "Mage", "Female", 5, 1),
    ("Copperhand", "Lord", "Female", 6, 1), ("Dunmarsh", "Mage", "Male", 7, 1),
    ("Embercrypt", "Death_Knight", "Male", 8, 2), ("Frostgrave", "Necromancer", "Female", 9, 2),
    ("Gallowmere", "Death_Knight", "Female", 10, 2), ("Hollowell", "Necromancer", "Male", 11, 2),
    ("Ironwhisper", "Thief", "Female", 12, 3), ("Jackdaw", "Thief", "Male", 13, 3),
    ("Kindlewick", "Sorcerer", "Female", 14, 3), ("Lockbane", "Thief", "Male", 15, 4),
    ("Mossbeard", "Druid", "Male", 16, 4), ("Nettleby", "Archer", "Female", 17, 4),
    ("Oakhollow", "Archer", "Male", 18, 4), ("Pinecrest", "Druid", "Female", None, None),
    ("Rockjaw", "Barbarian", "Male", 19, 5), ("Saltmane", "Barbarian", "Female", 20, 5),
    ("Thornfist", "Barbarian", "Male", 21, 5), ("Umberhide", "Barbarian", "Female", 22, 5),
]


def hero_table():
    rows = [["Keyword", "Name", "Sex", "Class", "Biography", "Allowed By Default"]]
    for name, hero_class, sex, _, _ in HEROES:
        rows.append([name.lower(), name, sex, hero_class, f"{name} is seen at every caf\xe9.", "X"])
    rows.append(["veiled", "Veiled", "Female", "Mage", "Not for players.", ""])
    rows.append(["miller", "Miller", "Male", "Peasant", "Of no class that leads armies.", "X"])
    rows.append(["stub", "Stub"])
    return table(rows)


def artifact_table():
    levels = ["Item", "Treasure", "Minor", "Major", "Minor", "Treasure", "Major", "Relic"]
    rows = [["Artifacts"], ["Keyword", "Name", "Level"]]
    for i in range(176):
        keyword = "grail" if i == 150 else f"artifact_{i}"
        rows.append([keyword, f"Artifact {i}", levels[i % len(levels)]])
    rows.append([""])
    rows.append(["after_the_end", "Never read", "Minor"])
    return table(rows)


def resources():
    """The resources of the main archive, by stored name. A text stands for an alias."""
    out = {}

    def add(model, data):
        name = f"adv_object.{model}.qvd"
        assert name.lower() not in {n.lower() for n in out}, name
        # In the game the object's pictures follow its footprint.
        if len(out) % 7 == 0:
            data += bytes((i * i >> 3) & 0xFF for i in range(3000))
        out[name] = data

    for category, models, size, entry, kind, *subtype in OBJECTS:
        for model in models:
            version = 2 if entry in ("around", "none") else 6 if len(out) % 5 == 0 else 3
            # A corner of a town and of a large building can be walked over.
            holes = [(0, 0)] if min(parse_size(size)) >= 3 else []
            add(f"{category}.{model}", footprint(version, size, entry, kind, *subtype, holes=holes))
    for group in OBSTACLES:
        for name, size in OBSTACLE_SIZES:
            add(f"{group}.{name}", footprint(3, size, "none", "decorative"))
    for group, *pieces in DECORATIONS:
        for name, (size, blocks) in zip(("First", "Second"), pieces):
            w, h = parse_size(size)
            holes = [] if blocks else [(x, y) for x in range(w) for y in range(h)]
            add(f"{group}.{name}", footprint(3, size, "none", "decorative", holes=holes))
    for number in range(1, 13):
        add(f"internal.walls.cavern.{number}", footprint(3, "1x1", "none", "decorative"))
    add("internal.walls.cavern.3b", footprint(3, "1x1", "none", "decorative"))
    # Scenery that is no obstacle: one too large, whose footprint also needs more than the first
    # bytes of its resource, and one with a way through.
    add("Mountains.Rough.Massif", footprint(6, "64x64", "none", "decorative"))
    add("Rocks.Grass.Arch", footprint(3, "3x3", "none", "decorative", holes=[(1, 1)]))
    out["adv_object.Shrubs.Vines.Third.qvd"] = "adv_object.shrubs.vines.first.qvd"
    out["table.heroes.qvd"] = hero_table()
    out["table.artifacts.qvd"] = artifact_table()
    return out


def updates():
    """A second archive that comes first: it spells one name anew and replaces its resource."""
    return {"adv_object.Trees.Pine.SMALL.qvd": footprint(3, "1x1", "none", "decorative", "newer")}


def executable():
    """A 32-bit Windows program that consists of one data section with the portrait table."""
    base, address, offset = 0x400000, 0x3000, 0x200
    records = sorted((position, name.lower(), faction)
                     for name, _, _, position, faction in HEROES if position is not None)
    texts, places = bytearray(b"\0"), []
    for _, name, _ in records:
        places.append(base + address + len(texts))
        texts += name.encode("ascii") + b"\0"
    texts += bytes(-len(texts) % 8)
    data = bytes(texts) + b"".join(struct.pack("<II", place, faction)
                                   for place, (_, _, faction) in zip(places, records))
    data += struct.pack("<II", places[0], 6)
    raw_size = (len(data) + 0x1FF) & ~0x1FF

    dos = b"MZ" + bytes(58) + struct.pack("<I", 64)
    coff = b"PE\0\0" + struct.pack("<HHIIIHH", 0x14C, 1, 0, 0, 0, 224, 0x0103)
    optional = struct.pack("<HBBIIIIII", 0x10B, 6, 0, 0, raw_size, 0, 0, address, address)
    optional += struct.pack("<III", base, 0x1000, 0x200)
    optional += struct.pack("<HHHHHHI", 4, 0, 0, 0, 4, 0, 0)
    optional += struct.pack("<IIIHH", address + ((raw_size + 0xFFF) & ~0xFFF), 0x200, 0, 2, 0)
    optional += struct.pack("<IIIIII", 0x100000, 0x1000, 0x100000, 0x1000, 0, 16) + bytes(128)
    section = struct.pack("<8sIIIIIIHHI", b".data", len(data), address, raw_size, offset, 0, 0, 0,
                          0, 0xC0000040)
    head = dos + coff + optional + section
    return head + bytes(offset - len(head)) + data + bytes(raw_size - len(data))


def digest(archives, exe):
    """Over the contents: how well this machine's zlib compresses does not matter."""
    sha = hashlib.sha256(exe)
    for entries in archives:
        for name, data in entries.items():
            data = data.encode("ascii") if isinstance(data, str) else data
            sha.update(f"{name}\n{len(data)}\n".encode("ascii") + data)
    return sha.hexdigest()


def main():
    if len(sys.argv) != 2:
        sys.exit(__doc__)
    main_archive, newer, exe = resources(), updates(), executable()
    found = digest((main_archive, newer), exe)
    if found != FROZEN:
        sys.exit(f"catalogue.py: the frozen contents have changed: {found}")
    folder = pathlib.Path(sys.argv[1])
    (folder / "Data").mkdir(parents=True, exist_ok=True)
    (folder / "Data" / "varnholt.qvr").write_bytes(archive(main_archive))
    (folder / "Data" / "updates.qvr").write_bytes(archive(newer))
    (folder / "varnholt.exe").write_bytes(exe)


if __name__ == "__main__":
    main()
