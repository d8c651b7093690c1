"""The pictures of the title, and those that the port's own screens take from a game."""

import zlib
from concurrent.futures import ThreadPoolExecutor

import catalogue
import formats
from drawing import box, draw, outlined, oval, plate, shape, star

INK, GOLD, PALE, PAPER, SLATE = "#3C2410", "#D9A84A", "#FFF6DC", "#EADAB4", "#34465C"
FACTIONS = {"life": "#E8D060", "order": "#5090D8", "death": "#8A7A9C", "chaos": "#D85840",
            "nature": "#58A860", "might": "#B07840"}
SKILLS = {
    "tactics": "tactics offense defense leadership", "combat": "toughness combat archery resistance",
    "scouting": "scouting pathfinding seamanship stealth",
    "nobility": "nobility estates mining diplomacy", "life": "life healing spirit resurrection",
    "order": "order enchantment mind charm", "death": "death black demonology necromancy",
    "chaos": "chaos conjuration pyromancy sorcery", "nature": "nature herbalism meditation summoning"}
CREATURES = ("squire crossbowman dwarf halfling skeleton imp orc bandit wolf sprite berserker "
             "centaur").split()
STATS = ("melee_attack ranged_attack spell_points melee_defense ranged_defense hit_points damage speed "
         "movement").split()

# For each width of the adventure screen: its height, where the panel begins, the left border's width,
# the rows of the upper and lower border, and the strips as (left, top, bottom).
ADVENTURE = {
    800: (600, 480, 21, 20, 19, [(20, 11, 20), (0, 577, 594), (21, 0, 11), (0, 594, 600)]),
    1024: (768, 631, 21, 18, 17, [(20, 9, 75), (0, 683, 756), (21, 0, 9), (0, 756, 768)]),
    1280: (1024, 880, 58, 17, 15, [(0, 16, 80), (58, 964, 1016), (0, 0, 16), (58, 1016, 1024)])}
RIGHT_BORDER = 54


def square(size):
    return 0, 0, size, size


def pawn(colour):
    return outlined(INK, shape(colour, (16, 10), (25, 29), (7, 29)) + oval(colour, 16, 9, 6))


def house(x, ground, width, height, roof):
    eaves = ground - height
    return outlined(INK, box(PALE, x, eaves, x + width, ground)
                    + shape(roof, (x - 2, eaves), (x + width / 2, eaves - 0.6 * width), (x + width + 1, eaves))
                    ) + box(INK, x + width * 2 // 5, ground - width // 3, x + width * 3 // 5 + 1, ground)


def figures():
    shapes = {name: pawn(colour) for name, colour in FACTIONS.items()}
    shapes.update(
        hero=pawn("#F82020"), guest=pawn("#2020F8"),
        tree=box(INK, 14, 22, 18, 31) + oval("#2C6238", 16, 14, 11) + oval("#3C7A44", 13, 11, 6),
        rock=shape("#6E6A66", (2, 28), (10, 8), (16, 15), (21, 6), (30, 28))
        + shape("#96928C", (2, 28), (10, 8), (13, 28)),
        town=house(3, 31, 11, 18, "#B04030") + house(15, 31, 14, 11, "#B04030"),
        house=house(8, 29, 16, 11, SLATE),
        flyer=outlined(INK, shape("#20F8F8", (0, 6), (16, 14), (31, 6), (16, 26))),
        shadow=oval("#00000060", 8, 20, 8, 3), missile=outlined(INK, star("#F820F8", 16, 16, 4, 9, 4)))
    return [(name, square(32), drawing) for name, drawing in shapes.items()]


def pointers():
    arrow = shape("#FFFFFF", (1, 1), (17, 12), (10, 13), (13, 21), (10, 22), (7, 14), (1, 18))
    flag = box("#FFFFFF", 1, 1, 4, 23) + shape("#F8F800", (4, 1), (21, 7), (4, 13))
    return [("arrow", square(24), outlined("#102030", arrow)), ("flag", square(24), outlined("#102030", flag))]


def towns():
    houses = [(150, 250, 60, 150), (330, 250, 70, 120), (230, 262, 84, 70), (60, 275, 76, 60),
              (410, 280, 66, 64), (160, 296, 80, 52), (300, 298, 90, 48)]
    return [(name, (0, 0, 540, 300), "".join(house(*place, colour) for place in houses))
            for name, colour in FACTIONS.items()]


def buttons():
    def face(colour):
        return plate(INK, 0, 0, 240, 40, 8) + plate(GOLD, 1, 1, 239, 39, 7) + plate(colour, 4, 4, 236, 36, 5)

    return [("released", (0, 0, 240, 40), face("#F4E8C4")), ("pressed", (0, 0, 240, 40), face("#E0BC70"))]


def dialog():
    bands = [(INK, 0), (GOLD, 2), (SLATE, 5), (GOLD, 13), (PAPER, 15)]
    return [("background", (0, 0, 800, 600), "".join(box(c, i, i, 800 - i, 600 - i) for c, i in bands))]


def adventure(width):
    """The upper and lower borders repeat every 8 pixels, so that the port can make them longer."""
    height, panel, left, top_rows, bottom_rows, strips = ADVENTURE[width]
    floor, edge = height - bottom_rows, panel + RIGHT_BORDER
    bands = box(SLATE, 0, 0, edge, top_rows) + box(SLATE, 0, floor, edge, height)
    bands += box(GOLD, 0, top_rows - 3, edge, top_rows) + box(GOLD, 0, floor, edge, floor + 3)
    for x in range(0, edge, 8):
        bands += box("#5A7490", x, 4, x + 4, 8) + box("#5A7490", x, height - 8, x + 4, height - 4)
    corners = "".join(shape(GOLD, (left, y), (left + 40, y), (left, y + 40 * down))
                      for y, down in ((top_rows, 1), (floor - 1, -1)))

    # In the largest mode the right border lets the upper one shine through.
    fade = 16 if width == 1280 else 0
    right = box(SLATE, panel, fade, edge, height) + box(GOLD, panel, top_rows - 3, panel + 3, floor + 3)
    if fade:
        right += box(SLATE + "88", panel + 18, 0, panel + 36, fade) + box(SLATE, panel + 36, 0, edge, fade)
    names = ["top_corner", "bottom_corner", "top", "bottom"]
    return [
        ("map", (0, top_rows, panel, floor), ""),
        ("left_border", (0, fade, left, height),
         box(SLATE, 0, 0, left, height) + box(GOLD, left - 3, top_rows - 3, left, floor + 3)),
        *((name, (l, t, edge, b), bands + corners) for name, (l, t, b) in zip(names, strips)),
        ("right_border", (panel, 0, edge, height), right),
        ("panel", (edge, 0, width, height), box(SLATE, edge, 0, width, height))]


def emblem(name, size):
    """Another one for each name."""
    number = zlib.crc32(name.encode("ascii"))
    colour = list(FACTIONS.values())[number % 6]
    middle = size / 2 - 0.5
    return name, square(size), (
        plate(INK, *square(size), size // 8) + plate(SLATE, 1, 1, size - 1, size - 1, size // 8)
        + star(colour, middle, middle, 3 + number // 6 % 6, 0.4 * size, (0.14 + number // 36 % 3 / 20) * size))


def portrait(name, colour):
    number = zlib.crc32(name.encode("ascii"))
    skin = ["#F0C8A0", "#D8A070", "#9C6844"][number % 3]
    hair = [INK, "#A05828", "#D8D0C0", "#202028"][number // 3 % 4]
    return name, square(82), (
        box(SLATE, *square(82)) + oval(colour, 41, 86, 32, 26) + oval(hair, 41, 32, 21, 22)
        + oval(skin, 41, 39, 17, 19) + oval(INK, 34, 37, 2) + oval(INK, 48, 37, 2) + box(INK, 36, 48, 47, 50))


def sheets():
    """Lists of (layer, area, shapes) by the name of the sheet."""
    out = {"figures": figures(), "pointer": pointers(), "towns": towns(), "button.large": buttons(),
           "dialog.new_game_options": dialog(),
           "icons.creatures.52": [emblem(name, 52) for name in CREATURES],
           "icons.stats.27": [emblem(name, 27) for name in STATS]}
    out.update({f"adventure.{width}": adventure(width) for width in ADVENTURE})
    for group, skills in SKILLS.items():
        out[f"icons.skills.{group}.52"] = [emblem(name, 52) for name in skills.split()]
    nature = list(FACTIONS).index("nature")  # where a druid without a record belongs
    for number, (faction, colour) in enumerate(FACTIONS.items()):
        out[f"portraits.{faction}.82"] = [portrait(hero[0].lower(), colour) for hero in catalogue.HEROES
                                          if (nature if hero[4] is None else hero[4]) == number]
    return out


def tables():
    skills = [[f"{name}_basic", f"Basic {name.title()}"] for names in SKILLS.values() for name in names.split()]
    creatures = [["Creatures"], ["Keyword", "Plural Name", "Level", "Attack", "Defense", "Hit Points", "Low",
                                 "High", "Speed", "Move", "Weekly Growth"]]
    for i, name in enumerate(CREATURES):
        plural = {"crossbowman": "crossbowmen", "dwarf": "dwarves", "wolf": "wolves"}.get(name, name + "s")
        numbers = [1, 8 + i % 4, 9 + i % 3, 7 + i, 1, 2 + i % 3, 3 + i % 5, 18 + i, 24 - i]
        creatures.append([name, plural.title(), *map(str, numbers)])
    return {"table.skills.qvd": formats.table(skills), "table.creatures.qvd": formats.table(creatures)}


def resources():
    with ThreadPoolExecutor(4) as pool:
        drawn = {name: pool.map(lambda layer: draw(*layer), layers) for name, layers in sheets().items()}
        return {f"layers.{name}.qvd": formats.sheet(list(layers)) for name, layers in drawn.items()} | tables()
