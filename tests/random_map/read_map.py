#!/usr/bin/env python3
"""Reads a generated map and says what is wrong with it.

  read_map.py [--game FOLDER] [--json] MAP...

Written from the map format alone, without a look at the program's writer. With the game's folder
it also checks the objects' footprints and that every town can be reached from every other. Prints
a sentence for each fault and ends with 1 when there was one. --json prints what the map holds.
"""

import argparse
import collections
import json
import re
import struct
import sys
import zlib

from game_data import Bytes, GameData

COLOURS = ["red", "blue", "green", "orange", "purple", "teal"]
NOBODY = 6
WATER = 0

EVENT = (b"\0\0\x02\0\x03\0seq\0\0\0\0" + bytes(28) + b"\x7f\x03")
NO_KIND = b"\0\0\x04\0none"
LISTS = bytes(6)  # Three empty lists follow an object's events.

PLAIN = set("""academy arena blacksmith learning_stone bridge buoy campfire cartographer
    clover_field coliseum corpse creature_bank decorative dolphin_school exhausted_mine faerie_ring
    flotsam fountain idol_of_fortune magic_gem mana_recharger material_pile medicine_wagon
    mercenary_camp movement_booster nothing obelisk oyster pathfinder rainbow random_artifact
    random_material_pile random_potion random_staff sacred_grove sanctuary shipwreck_survivor sphinx
    subterranean_gate system_object tavern teacher temple tower trading_post training_grounds
    treasure tree_of_knowledge whirlpool""".split())
OWNED = {"weekly_material_generator", "windmill", "shipyard", "lighthouse"}
SKILLS = {
    "library": "f001e0ff0f", "magic_university": "0000e0ff0f", "school_of_magic": "f001000000",
    "witchs_hut": "f001000000", "school_of_war": "0f00000000", "beastmasters_hut": "0f00000000",
    "war_institute": "0ffe1f0000", "war_college": "00fe1f0000",
}


class Broken(Exception):
    """The file cannot be read on from here."""


class MapReader(Bytes):
    """Reads the payload of a map file into `map`, and faults into `faults`."""

    def __init__(self, payload, faults):
        super().__init__(payload)
        self.faults = faults

    def expect(self, wanted, what):
        at = self.at
        found = self.take(len(wanted))
        if found != wanted:
            raise Broken(f"{what} at {at}: {found.hex()} instead of {wanted.hex()}")

    # The rules block.

    def rules(self):
        self.expect(bytes.fromhex("1d000200"), "the version")
        rules = {"size": self.u16(), "levels": self.u8(), "terrain_seed": self.u32()}
        if rules["size"] not in (76, 152, 228, 304):
            raise Broken(f"a map of size {rules['size']}")
        if rules["levels"] not in (1, 2):
            raise Broken(f"{rules['levels']} levels")
        n = self.u8()
        if not 2 <= n <= 6:
            raise Broken(f"{n} players")
        rules["players"] = []
        for i in range(n):
            self.expect(bytes([i]), "a player's number")
            human = self.u8()
            self.expect(b"\0\0", "a player")
            mask = self.u8()
            if human > 1 or not 1 <= mask <= 63:
                self.faults.append(f"player {i + 1}: human {human}, factions {mask}")
            rules["players"].append({"human": human, "factions": mask})
        rules["title"] = self.text()
        self.expect(b"\x01", "the byte after the title")
        rules["description"] = self.text()
        self.expect(b"\0\0", "the bytes after the description")
        rules["teams"] = list(self.take(self.u8()))
        members = sorted(i for team in rules["teams"] for i in range(8) if team >> i & 1)
        if members != list(range(n)):
            self.faults.append(f"not every player is in one team: {rules['teams']}")
        self.expect(b"\0\0\x01" + bytes(13), "the bytes after the teams")
        rules["obelisks"] = [self.rewards() for _ in range(12)]
        for i in range(n):
            self.expect(bytes([i, 0, 0]), "a player's second record")
        self.expect(bytes(4), "the bytes before the artifact sets")
        self.expect(b"\0\0\xf8\0" + b"\xff" * 31, "the first artifact set")
        self.expect(b"\0\0\xf8\0" + bytes(31), "the second artifact set")
        self.expect(bytes(12), "the end of the rules")
        return rules

    def rewards(self):
        self.expect(b"\0\0", "an obelisk record")
        has_rewards = self.u8()
        self.expect(b"\xff\xff", "an obelisk record")
        artifacts = []
        if has_rewards:
            for _ in range(self.u16()):
                self.expect(b"\0\0\x08\0artifact", "an obelisk's reward")
                artifacts.append(self.u16())
                self.expect(b"\x01\0\0\0", "an obelisk's reward")
            if not artifacts:
                self.faults.append("an obelisk record announces rewards and has none")
        return artifacts

    # Objects. A body has no length: only its type tells where it ends.

    def object(self):
        o = {"row": self.i32(), "column": self.i32(), "level": self.i32(), "army": self.u8()}
        if o["army"]:
            o["model"], o["kinds"] = "", []
            self.army(o)
            return o
        o["model"] = self.text()
        if not o["model"]:
            raise Broken(f"an object without a model ends at {self.at}")
        self.expect(b"\0\0", "the bytes after a model")
        o["kinds"] = [(self.u16(), self.text()) for _ in range(3)]
        self.body(o, o["kinds"][0][1], o["kinds"][1][1])
        return o

    def events(self, n):
        for _ in range(n):
            self.expect(EVENT, "an empty event")
        self.expect(LISTS, "the lists after the events")

    def owner(self, o):
        o["owner"] = self.u8()

    def army(self, o):
        self.expect(b"\x09\0", "an army")
        self.owner(o)
        self.expect(b"\0\0", "an army")
        o["stacks"] = []
        for slot in range(7):
            kind = self.u8()
            if kind == 0:
                self.expect(b"\x01\0", "a creature stack")
                o["stacks"].append((self.u16(), self.u16()))
                self.expect(b"\0\0", "a creature stack")
            elif kind == 1 and slot == 0:
                self.hero(o)
            elif kind != 0xFF:
                raise Broken(f"an army slot of kind {kind} at {self.at}")
        self.expect(b"\0", "the end of an army")
        self.events(3)
        self.expect(b"\xff\0" + bytes(["hero" in o]), "the end of an army")

    def hero(self, o):
        self.expect(b"\x0a\0", "a hero")
        hero = {"portrait": struct.unpack("<h", self.take(2))[0], "class": self.u8(),
                "sex": self.u8()}
        self.expect(bytes(5), "a hero")
        hero["biography"] = self.text()
        hero["name"] = self.text()
        self.expect(b"\0\x02" + bytes(40), "a hero's skills")
        self.events(3)
        self.expect(b"\0", "the end of a hero")
        o["hero"] = hero

    def body(self, o, kind, subtype):
        if kind == "town":
            self.expect(b"\x04\0\x02" + bytes(24) + b"\x02" + b"\xff" * 23 + b"\x0f", "a town")
            self.town(o)
        elif kind == "random_town":
            self.expect(b"\x07\0" + NO_KIND, "a random town")
            self.town(o)
        elif kind == "school" and subtype in SKILLS:
            self.expect(b"\x01\0\0" + bytes.fromhex(SKILLS[subtype]) + bytes(6), subtype)
        elif kind in PLAIN:
            self.expect(b"\0\0", kind)
        elif kind in OWNED:
            self.expect(b"\x02\0", kind)
            self.owner(o)
            self.expect(b"\0\0", kind)
        elif kind == "mine":
            self.expect(b"\x02\0", kind)
            self.owner(o)
            self.events(4)
            self.expect(b"\0", kind)
        elif kind == "random_monster":
            self.expect(b"\x04\0\0", kind)
            self.events(3)
            self.expect(NO_KIND, kind)
            o["strength"] = (self.u32(), self.u32())
            if o["strength"][0] > o["strength"][1]:
                self.faults.append(f"a monster of strength {o['strength']}")
        elif kind == "random_creature_dwelling":
            self.expect(b"\x03\0", kind)
            self.owner(o)
            self.expect(b"\0\0" + NO_KIND, kind)
        elif kind == "random_temple":
            self.expect(b"\x01\0" + NO_KIND, kind)
        elif kind == "random_shrine":
            self.expect(b"\x03\0\x02\xff\xff\xff\xff\x9f" + b"\xff" * 18 + b"\0" + NO_KIND, kind)
        elif kind == "random_teacher":
            self.expect(b"\x01\0\xff\x01" + NO_KIND, kind)
        else:
            raise Broken(f"{o['model']}: no object type {kind}/{subtype}")

    def town(self, o):
        self.expect(b"\x08\0", "a town")
        self.owner(o)
        self.expect(b"\0\0\0\0\x01", "a town")
        self.events(4)
        self.expect(b"\0\0", "the end of a town")

    # Tiles.

    def tile(self):
        terrain, subtype, road, rock, rock_edge, visibility = struct.unpack("<5BI", self.take(9))
        overlays = [self.take(5) for _ in range(self.u8())]
        road_overlays = [self.take(4) for _ in range(self.u8())]
        if (terrain > 18 or subtype > (terrain < 9) or road > 3 or rock > 2 or rock_edge > 1
                or visibility >> 18 != 2 or len(overlays) > 12 or len(road_overlays) > 12):
            self.faults.append(f"a tile out of range before {self.at}")
        return terrain, road, rock


class Map:
    """A whole map file; `faults` has a sentence for everything wrong in it."""

    def __init__(self, file):
        self.faults = []
        if file[:15] != b"QVCAMPAIGN\x16\0\0\0\0":
            raise Broken("this is no map")
        if file[15:25] != bytes.fromhex("1f8b080000000000020a"):
            self.faults.append(f"the gzip header is {file[15:25].hex()}")
        member = zlib.decompressobj(31)
        try:
            payload = member.decompress(file[15:])
        except zlib.error as e:
            raise Broken(f"the payload does not inflate: {e}")
        if not member.eof:
            raise Broken("the payload is cut short")
        if member.unused_data:
            self.faults.append(f"{len(member.unused_data)} bytes after the payload")

        r = MapReader(payload, self.faults)
        self.rules = r.rules()
        self.size, self.levels = self.rules["size"], self.rules["levels"]
        self.objects = [r.object() for _ in range(r.u32())]
        self.tiles = {cell: r.tile() for cell in self.diamond()}
        heights = self.levels * sum(
            max(self.width(row - 1), self.width(row)) + 1 for row in range(self.size + 1))
        if any(r.take(heights)):
            self.faults.append("the ground is not flat")
        if r.at != len(payload):
            self.faults.append(f"{len(payload) - r.at} bytes after the heights")
        self.settings = self.read_settings()
        self.check_owners()

    def width(self, row):
        return 2 * min(row, self.size - 1 - row) + 2 if 0 <= row < self.size else 0

    def diamond(self):
        for level in range(self.levels):
            for row in range(self.size):
                first = (self.size - self.width(row)) // 2
                for column in range(first, first + self.width(row)):
                    yield level, row, column

    def read_settings(self):
        """The description holds the settings in a fixed order of words."""
        players = self.rules["players"]
        m = re.fullmatch(
            r"Random map, seed (?P<seed>\d{1,10}), (?P<players>\d) players"
            r"(?P<underground>, underground)?"
            r"(, (?P<monsters>weak|strong|random) monsters)?"
            r"(, (?P<water>no water|islands|random water))?(?P<no_obelisks>, no obelisks)?"
            r"(, treasures (?P<treasures>-?\d+))?"
            r"(?P<random_humans>, random humans)?(?P<random_computers>, random computers)?"
            r"(?P<random_size>, random size)?(?P<random_underground>, random underground)?"
            r"(, computers (?P<computers>\d(,\d)*))?"
            r"(, template (?P<template>.+?)( #(?P<sum>[0-9a-f]{8}))?)?, generator 3\."
            r" Starting heroes: (?P<heroes>.*)\.", self.rules["description"], re.DOTALL)
        if not m:
            self.faults.append(f"the settings cannot be read: {self.rules['description']!r}")
            return {}
        settings = m.groupdict()
        if int(settings["seed"]) >= 1 << 32:
            self.faults.append(f"the settings' seed is {settings['seed']}")
        if int(settings["players"]) != len(players):
            self.faults.append(f"{len(players)} players, {settings['players']} in the settings")
        if (settings["underground"] is not None) != (self.levels == 2):
            self.faults.append(f"{self.levels} levels, the settings say {settings['underground']}")
        computers = [int(c) for c in (settings["computers"] or "").split(",") if c]
        everyone = set(range(1, len(players) + 1))
        if computers != sorted(set(computers)) or not set(computers) < everyone:
            self.faults.append(f"the settings' computers are {computers}")
        heroes = re.findall(r"(?:^|, )(%s) " % "|".join(COLOURS), settings["heroes"])
        if heroes != COLOURS[:len(players)]:
            self.faults.append(f"the settings' heroes are {settings['heroes']!r}")
        return settings

    def check_owners(self):
        players = list(range(len(self.rules["players"])))
        towns = [o["owner"] for o in self.objects if self.is_town(o) and o["owner"] != NOBODY]
        heroes = [o["owner"] for o in self.objects if "hero" in o]
        if sorted(towns) != players:
            self.faults.append(f"the players' towns belong to {sorted(towns)}")
        if sorted(heroes) != players:
            self.faults.append(f"the heroes belong to {sorted(heroes)}")

    @staticmethod
    def is_town(o):
        return not o["army"] and o["kinds"][0][1] in ("town", "random_town")

    def islands(self):
        water = self.settings.get("water")
        if water != "random water":
            return water == "islands"
        h = int(self.settings["seed"]) * 0x9E3779B1 & 0xFFFFFFFF ^ 0x776174
        h = (h ^ h >> 15) * 0x85EBCA77 & 0xFFFFFFFF
        return (h ^ h >> 13) % 3 == 2

    # What follows needs the objects' footprints.

    def check_objects(self, game):
        covered = {}  # Cell -> the object that stands there.
        blocked = set()
        free = set()  # Cells of objects that can be walked over.
        gates = collections.defaultdict(dict)  # Tunnels, by their place and level.
        towns = []
        for o in self.objects:
            at = o["level"], o["row"], o["column"]
            name = o["model"] or ("hero" if "hero" in o else "army")
            if at not in self.tiles:
                self.faults.append(f"{name} at {at} is off the map")
                continue
            if o["army"]:
                self.cover(covered, {at}, name)
                continue
            footprint = game.footprint(o["model"])
            if footprint is None:
                self.faults.append(f"the game has no {o['model']}")
                continue
            kind = o["kinds"][0][1]
            if not self.is_town(o) and ([name for _, name in o["kinds"]] !=
                                        [name for _, name in footprint.kinds]):
                self.faults.append(f"{o['model']} has the kinds {o['kinds']}")

            def place(cells):
                return {(at[0], at[1] + x, at[2] + y) for x, y in cells}

            if kind == "bridge":
                continue
            # A ruin is a row of pieces, each on a cell of its own whatever its footprint says.
            ruin = o["model"].lower().startswith("walls.")
            cells = {at} if ruin else place(footprint.cells)
            if kind == "random_monster":
                cells -= free  # Guards stand on ways, and those lead over such cells, too.
            else:
                blocks = cells if ruin else place(footprint.blocked)
                blocked |= blocks
                free |= cells - blocks
            self.cover(covered, cells, name)
            if self.is_town(o):
                towns.append((f"{name} at {at}", place(footprint.entries)))
            if kind == "subterranean_gate":
                gates[at[1:]][at[0]] = place(footprint.entries)
        self.check_ways(blocked, gates, towns)

    def cover(self, covered, cells, name):
        """No two objects share a cell, and each stands wholly on land or wholly in the water."""
        outside = {cell for cell in cells if cell not in self.tiles}
        if outside:
            self.faults.append(f"{name} reaches off the map at {min(outside)}")
        shared = {cell for cell in cells if cell in covered}
        if shared:
            self.faults.append(f"{name} and {covered[min(shared)]} share the cell {min(shared)}")
        if len({self.tiles[cell][0] == WATER for cell in cells - outside}) > 1:
            self.faults.append(f"{name} at {min(cells)} stands in the water with one foot")
        covered.update(dict.fromkeys(cells, name))

    def check_ways(self, blocked, gates, towns):
        """Heroes walk over land without rock or objects, past guards, and sail between islands."""
        sail = self.islands()
        jumps = collections.defaultdict(set)
        for place, levels in gates.items():
            if sorted(levels) != [0, 1]:
                self.faults.append(f"the tunnel at {place} has no other end")
                continue
            for a, b in (levels[0], levels[1]), (levels[1], levels[0]):
                for cell in a:
                    jumps[cell] |= b
        open_cells = {cell for cell, (terrain, _, rock) in self.tiles.items()
                      if not rock and (terrain != WATER or sail)} - blocked

        reached = set()
        stack = sorted(towns[0][1] & open_cells) if towns else []
        while stack:
            cell = stack.pop()
            if cell in reached:
                continue
            reached.add(cell)
            level, row, column = cell
            near = {(level, row + dr, column + dc) for dr in (-1, 0, 1) for dc in (-1, 0, 1)}
            stack += ((near | jumps.get(cell, set())) & open_cells) - reached
        for name, entries in towns:
            if not entries & reached:
                self.faults.append(f"{name} cannot be reached")

    def summary(self):
        return {
            "rules": self.rules,
            "settings": self.settings,
            "objects": dict(sorted(collections.Counter(
                o["model"] or ("hero" if "hero" in o else "army") for o in self.objects).items())),
            "terrains": dict(sorted(collections.Counter(
                terrain for terrain, _, _ in self.tiles.values()).items())),
            "road_cells": sum(road > 0 for _, road, _ in self.tiles.values()),
        }


def main():
    parser = argparse.ArgumentParser(description="Reads generated maps and says what is wrong.")
    parser.add_argument("--game", help="the game's folder, to check the objects' footprints")
    parser.add_argument("--json", action="store_true", help="print what the map holds")
    parser.add_argument("maps", nargs="+")
    args = parser.parse_args()
    game = GameData(args.game) if args.game else None
    failed = False
    for path in args.maps:
        with open(path, "rb") as f:
            file = f.read()
        try:
            game_map = Map(file)
            if game:
                game_map.check_objects(game)
            faults = game_map.faults
            if args.json:
                print(json.dumps(game_map.summary(), indent=2))
        except (Broken, EOFError) as e:
            faults = [str(e)]
        for fault in faults:
            print(f"{path}: {fault}", file=sys.stderr)
        failed = failed or bool(faults)
    return 1 if failed else 0


if __name__ == "__main__":
    sys.exit(main())
