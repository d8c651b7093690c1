"""Plays the role that the command line names against the test that started it."""

import fcntl
import socket
import struct
import sys
import termios
import threading
import time

from peer import *

APP = b"\x07" * 16
SESSION_THERE = Session(b"I" * 16, APP, 8, 1, 0x41, 0, b"Over there", b"map")
OUR_HOST = Player(256, 4, b"Host", b"The Host", b"hi")


def record(kind, *player):
    return frame(kind, player_record(Player(*player)))


# Joiners of the transport's session.


def two_joiners():
    session, _ = find()
    same(session[1:5] + session[6:], (APP, 3, 1, 0x41, b"Here", b"rules"))
    ann = connect()
    ann.expect(frame(WELCOME, player_record(OUR_HOST)))
    ann.send(record(CREATE_REQ, 999, 4, b"A" * 64, b"Ann", b"a"))
    ann.expect(frame(PLAYER_ID, u32(257)))
    bob = connect()
    bob.expect(frame(WELCOME, player_record(OUR_HOST) + player_record(Player(257, 0, b"A" * 63, b"Ann", b"a"))))
    same(bob.create(b"Bob"), 258)
    ann.expect(record(PLAYER_NEW, 258, 0, b"Bob", b"Bob", b""))

    late = connect()
    same(late.read()[0], WELCOME)
    late.send(record(CREATE_REQ, 0, 0, b"One too many", b"", b""), u32(0) + b"!")
    late.expect_end()

    ann.send(data(257, 258, b"to Bob"), data(257, 257, b"to myself"), data(257, 0, b"to all"))
    bob.expect(data(257, 258, b"to Bob"), data(257, 0, b"to all"))
    bob.send(record(PLAYER_SET, 258, 4, b"Rob", b"Robert", b"new"), data(258, 256, b"your turn"))
    ann.expect(record(PLAYER_SET, 258, 0, b"Rob", b"Robert", b"new"), data(256, 257, b"to Ann"))
    changed = session._replace(cur_players=3, name=b"Changed", app=bytes(16), max_players=0, flags=0, data=b"")
    for link in ann, bob:
        link.expect(data(256, 0, b""), frame(SESSION, session_record(changed)),
                    record(PLAYER_SET, 256, 4, b"Boss", b"The Host", b"hi"))

    bob.send(frame(DESTROY_REQ, u32(258)))
    ann.expect(frame(PLAYER_GONE, u32(258)))
    ann.close()
    bob.expect(frame(PLAYER_GONE, u32(257)))


def liar():
    victim, victim_id = join(b"Victim")
    link, own_id = join(b"Liar")
    same(victim.read()[0], PLAYER_NEW)
    for other in 256, victim_id, 0, 12345:
        link.send(data(other, 0, b"forged"), frame(DESTROY_REQ, u32(other)),
                  record(PLAYER_SET, other, 0, b"Forged", b"", b""), frame(PLAYER_GONE, u32(other)))
    link.send(*(frame(kind, b"\1" * size) for kind in (*range(11), 255) for size in (0, 3, 7, 139)))
    link.send(record(CREATE_REQ, 0, 0, b"Second", b"", b""), record(PLAYER_NEW, 300, 0, b"New", b"", b""),
              record(WELCOME, 301, 0, b"New", b"", b""), frame(SESSION, session_record(SESSION_THERE)),
              frame(PLAYER_SET, player_record(Player(own_id, 0, b"", b"", b"x"), claimed_size=2)),
              data(own_id, 0, b"true"))
    victim.expect(data(own_id, 0, b"true"))
    link.send(u32(LONGEST + 1) + b"\6")
    link.expect_end()
    victim.expect(frame(PLAYER_GONE, u32(own_id)))
    same(find()[0].name, b"Here")


def full_house():
    links = [join(b"%d" % n) for n in range(16)]
    connect().expect_end()
    for n, (link, _) in enumerate(links):
        for _ in links[n + 1:]:
            same(link.read()[0], PLAYER_NEW)
    for link, own_id in links:
        link.send(*(data(own_id, 0, u32(n) * n) for n in range(100)))
    for link, own_id in links:
        counts = {other: 0 for _, other in links if other != own_id}
        for _ in range(15 * 100):
            kind, payload = link.read()
            sender = struct.unpack_from("<I", payload)[0]
            same(frame(kind, payload), data(sender, 0, u32(counts[sender]) * counts[sender]))
            counts[sender] += 1
    leaver, leaver_id = links.pop()
    leaver.close()
    links[0][0].expect(frame(PLAYER_GONE, u32(leaver_id)))
    same(join(b"Next")[1], 273)


def one_never_reads():
    silent = connect()
    deaf, deaf_id = join(b"Deaf")
    reader, _ = join(b"Reader")
    while (got := reader.read())[0] == DATA:
        same(len(got[1]), 8 + (1 << 20))
        reader.send(data(258, 256, b"more"))
    same(got, (PLAYER_GONE, u32(deaf_id)))


def pausing_reader():
    """Its game stands still for much longer than a machine may be silent. Then it wants all."""
    reader, reader_id = join(b"Reader")
    reader.send(data(reader_id, 256, b"pausing"))
    time.sleep(5)
    reader.expect(data(256, reader_id, bytes(10 << 20)))


def reader_whose_room_goes_unannounced():
    """As when its machine's word that there is room again got lost: it has to be asked."""
    reader, reader_id = join(b"Reader")
    reader.sock.setsockopt(socket.SOL_SOCKET, socket.SO_RCVBUF, 50_000)
    reader.send(data(reader_id, 256, b"pausing"))

    def waiting():
        return struct.unpack("i", fcntl.ioctl(reader.sock, termios.FIONREAD, bytes(4)))[0]

    while not waiting():
        time.sleep(0.1)
    time.sleep(0.5)
    full = waiting()
    reader.sock.setsockopt(socket.SOL_SOCKET, socket.SO_RCVBUF, 200_000)
    start = time.monotonic()
    while waiting() == full:
        time.sleep(0.01)
    waited = time.monotonic() - start
    assert waited < 5, f"{waited} s"


def take_packets(link, on):
    """Without them its machine answers none either, as if it had vanished."""
    least_ttl, more_than_any_has = 21, 255
    link.sock.setsockopt(socket.IPPROTO_IP, least_ttl, 0 if on else more_than_any_has)


def vanishing_machines():
    """One has a full window, one is sent something later, and one nothing at all."""
    links = [join(name) for name in (b"Full", b"Sent to", b"Idle")]
    witness, own_id = join(b"Witness")
    witness.send(data(own_id, 256, b"fill the first"))
    witness.expect(data(256, own_id, b"filled"))
    time.sleep(1)
    for link, _ in links:
        take_packets(link, False)
    witness.send(data(own_id, 256, b"all are gone"))
    same({witness.read() for _ in links}, {(PLAYER_GONE, u32(link_id)) for _, link_id in links})


def cut_off_player():
    player, player_id = join(b"Player")
    witness, own_id = join(b"Witness")
    same(player.read()[0], PLAYER_NEW)
    take_packets(player, False)
    witness.send(data(own_id, 256, b"cut off"))
    cut = 3.7
    time.sleep(cut)
    take_packets(player, True)
    start = time.monotonic()
    player.expect(data(256, player_id, b"meanwhile"))
    waited = time.monotonic() - start
    longest_pause = 44
    try:
        player.sock.getsockopt(socket.IPPROTO_TCP, longest_pause)
        assert waited < 2, f"{waited} s"
    except OSError:  # with an older kernel each pause is as long as all before
        assert waited < 1.5 * cut, f"{waited} s"


def player_with_last_words():
    link, own_id = join(b"Parting")
    link.send(data(own_id, 256, b"listening"))
    link.sock.recv(1, socket.MSG_PEEK)
    link.send(data(own_id, 256, b"last words"))
    link.close()


def debtor_and_successor():
    reader, reader_id = join(b"Reader")
    debtor, debtor_id = join(b"Debtor")
    witness, _ = join(b"Witness")
    same(debtor.read()[0], PLAYER_NEW)
    debtor.send(data(debtor_id, reader_id, bytes(3 << 20)))
    debtor.close()
    witness.expect(frame(PLAYER_GONE, u32(debtor_id)))
    join(b"Successor")
    same([reader.read()[0] for _ in range(5)], [PLAYER_NEW, PLAYER_NEW, DATA, PLAYER_GONE, PLAYER_NEW])


def sixteen_at_once():
    session, host = find()
    first, own_id = join(b"First")
    first.send(data(own_id, 256, b"now"))
    time.sleep(0.2)
    waiting = [socket.create_connection((host, session.port), timeout=0.5) for _ in range(16)]
    same(len(waiting), 16)


SAVED_GAME = bytes(1 << 20)


def hear_out(link, own_id, leaver_id):
    """And talk in the middle of it. The leaver has gone by then, unless it waits."""
    link.stream.peek(1)
    link.send(data(own_id, 256, b"chat"))
    link.expect(data(leaver_id, 0, SAVED_GAME))


def two_talkative_listeners():
    links = [join(b"Listener"), join(b"Listener")]
    same(links[0][0].read()[0], PLAYER_NEW)
    links[1][0].send(data(links[1][1], 256, b"end it"))
    for link, own_id in links:
        hear_out(link, own_id, 256)


def listener_with_a_bad_link():
    link, own_id = join(b"Listener")
    take_packets(link, False)
    link.send(data(own_id, 256, b"end it"))
    time.sleep(0.1)
    link.send(data(own_id, 256, b"chat"))
    take_packets(link, True)
    link.expect(data(256, own_id, b"last words"))


def player_with_nothing_to_say():
    join(b"Idle")[0].expect_end()


def player_who_leaves_first():
    join(b"Hasty")[0].close()


def late_listener():
    link, own_id = join(b"Listener")
    link.send(data(own_id, 256, b"end it"))
    time.sleep(0.1)
    link.send(data(own_id, 256, b"chat"))
    time.sleep(2)
    link.expect(data(256, own_id, bytes(500_000)))
    link.expect_end()


def silent_crowd():
    player, player_id = join(b"Player")
    silent = [connect() for _ in range(15)]
    while not (newcomer := connect()).stream.peek(1):
        time.sleep(0.05)
    newcomer_id = newcomer.create(b"Newcomer")
    same(silent[0].read()[0], WELCOME)
    silent[0].expect_end()
    player.expect(record(PLAYER_NEW, newcomer_id, 0, b"Newcomer", b"Newcomer", b""))


def eavesdroppers():
    talker, talker_id = join(b"Talker")
    former, former_id = join(b"Former")
    former.send(frame(DESTROY_REQ, u32(former_id)))
    same([talker.read()[0] for _ in range(2)], [PLAYER_NEW, PLAYER_GONE])
    stranger = connect()
    same(stranger.read()[0], WELCOME)
    talker.send(data(talker_id, 0, b"secret"), frame(DESTROY_REQ, u32(talker_id)))
    for link in former, stranger:
        link.expect(frame(PLAYER_GONE, u32(talker_id)))


def greedy_players():
    nearly_all = bytes(LONGEST - 200)
    at_once = connect()
    same(at_once.read()[0], WELCOME)
    at_once.send(record(CREATE_REQ, 0, 0, b"", b"", nearly_all))
    at_once.expect_end()
    later, later_id = join(b"Later", bytes(1 << 20))
    later.send(record(PLAYER_SET, later_id, 0, b"", b"", nearly_all))
    later.expect_end()
    connect().expect(frame(WELCOME, player_record(OUR_HOST)))


def flooded_reader():
    """Reads nothing until the flooder gets no further, and is then sent the longest frame too."""
    reader, reader_id = join(b"Reader")
    flooder, flooder_id = join(b"Flooder")
    talker, talker_id = join(b"Talker")
    same([reader.read()[0] for _ in range(2)], [PLAYER_NEW] * 2)
    megabyte = data(flooder_id, reader_id, bytes(1 << 20))
    flood = [megabyte] * 64 + [data(flooder_id, reader_id, bytes(LONGEST - 9)), megabyte]
    progress = threading.Semaphore(0)

    def send():
        for each in flood:
            flooder.send(each)
            progress.release()

    threading.Thread(target=send, daemon=True).start()
    while progress.acquire(timeout=0.3):
        pass
    talker.send(data(talker_id, 0, b"not held up"))
    same(flooder.read()[0], PLAYER_NEW)
    flooder.expect(data(talker_id, 0, b"not held up"))
    got = [frame(*reader.read()) for _ in range(len(flood) + 1)]
    got.remove(data(talker_id, 0, b"not held up"))
    assert got == flood


def flooded_deaf():
    deaf, deaf_id = join(b"Deaf")
    sender, sender_id = join(b"Sender")
    for _ in range(64):
        sender.send(data(sender_id, deaf_id, bytes(1 << 20)))
    sender.expect(frame(PLAYER_GONE, u32(deaf_id)))


def join_with_little_room(name):
    """Its machine tells of each bit that it takes."""
    session, host = find()
    sock = socket.socket()
    sock.setsockopt(socket.SOL_SOCKET, socket.SO_RCVBUF, 4000)
    sock.connect((host, session.port))
    link = Link(sock)
    same(link.read()[0], WELCOME)
    return link, link.create(name)


def take_a_bit_now_and_then(link):
    while link.sock.recv(3000):
        time.sleep(0.05)


def crowd_that_holds_up(to_all=False, trickles=False):
    """Ten read next to nothing, and get more than their share. How long does that silence the sender?"""
    healthy, healthy_id = join(b"Healthy")
    crowd = [(join_with_little_room if trickles else join)(b"Stalled") for _ in range(10)]
    sender, sender_id = join(b"Sender")
    for link, _ in crowd if trickles else []:
        threading.Thread(target=take_a_bit_now_and_then, args=(link,), daemon=True).start()
    flood = [data(sender_id, target, bytes(1 << 20)) for target in ([0] if to_all else [player_id for _, player_id in crowd]) for _ in range(3)]
    start = time.monotonic()
    threading.Thread(target=sender.send, args=(*flood, data(sender_id, healthy_id, b"heard")), daemon=True).start()
    while healthy.read() != (DATA, u32(sender_id, healthy_id) + b"heard"):
        pass
    waited = time.monotonic() - start
    assert waited < 10, f"{waited} s"


def crowd_that_stalls_together():
    crowd_that_holds_up(to_all=True)


def crowd_that_stalls_one_by_one():
    crowd_that_holds_up()


def crowd_that_trickles():
    crowd_that_holds_up(trickles=True)


def longest_frame():
    sender, sender_id = join(b"Sender")
    receiver, receiver_id = join(b"Receiver")
    longest = data(sender_id, receiver_id, (bytes(range(251)) * 140000)[:LONGEST - 9])
    sender.send(longest)
    receiver.expect(longest)


def flood():
    """Never ends."""
    def queries():
        udp = socket.socket(type=socket.SOCK_DGRAM)
        while True:
            udp.sendto(b"CDPQ", ("127.0.0.1", PORT))

    link, own_id = join(b"Flood")
    threading.Thread(target=queries, daemon=True).start()
    burst = data(own_id, 256, b"") * 100000
    while True:
        link.send(burst)


# Hosts for the transport.


def host():
    server = Host(SESSION_THERE)
    link = server.accept()
    link.send(frame(WELCOME, player_record(OUR_HOST) * 2 + player_record(Player(257, 0, b"Ann", b"", b""))))
    link.expect(record(CREATE_REQ, 0, 2, b"Joe", b"Joseph", b"j"))
    link.send(frame(PLAYER_ID, u32(300)), data(256, 300, b"at once"))
    link.expect(data(300, 0, b"to all"), record(PLAYER_SET, 300, 2, b"Joe", b"Joseph", b"k"))
    link.send(record(WELCOME, 400, 0, b"Again", b"", b""), record(PLAYER_NEW, 258, 0, b"Bob", b"", b""),
              record(PLAYER_SET, 300, 0, b"Not yours", b"", b""), record(PLAYER_SET, 257, 0, b"Anna", b"", b"x"),
              data(257, 258, b"not for Joe"), frame(PLAYER_GONE, u32(257)),
              frame(SESSION, session_record(SESSION_THERE._replace(name=b"N" * 64), claimed_size=5000)))
    link.expect(frame(DESTROY_REQ, u32(300)))


def host_of_many():
    def answers(session):
        records = [session_record(session._replace(instance=bytes([n]) * 16)) for n in range(1, 18)]
        renamed = session_record(session._replace(instance=b"\1" * 16, name=b"Renamed"))
        return [b"CDPX" + session_record(session)] + [b"CDPR" + r for r in records + [renamed]]

    Host(SESSION_THERE, answers).accept()


def host_with_a_vpn():
    vpn = socket.socket(type=socket.SOCK_DGRAM)
    vpn.bind(("127.0.0.3", 0))

    class HostOnBoth(Host):
        def answer(self, _):
            ways = [vpn, self.udp]  # on the LAN the first answer has to find its way
            while True:
                _, sender = self.udp.recvfrom(4096)
                for way, name in zip(ways, (b"First", b"Last")):
                    record = session_record(self.session._replace(name=name))
                    way.sendto(b"CDPR" + record, sender)
                ways = [self.udp, vpn]

    HostOnBoth(SESSION_THERE).accept()


def host_that_is_mute():
    Host(SESSION_THERE).accept().expect_end()


def host_that_is_talkative():
    link = Host(SESSION_THERE).accept()
    link.send(frame(WELCOME))
    hear_out(link, 256, 300)


def host_that_is_gone():
    server = Host(SESSION_THERE, lambda s: [b"CDPR" + session_record(s._replace(port=0))])
    server.accept()


def host_that_is_late():
    link = Host(SESSION_THERE).accept()
    link.send(frame(WELCOME))
    same(link.read()[0], CREATE_REQ)
    link.expect(data(0, 0, b"gave up"))
    link.send(frame(PLAYER_ID, u32(300)), record(PLAYER_NEW, 301, 0, b"Behind", b"", b""))
    link.expect_end()


# The other side of a game that uses DirectPlay.


def game_joiner():
    session, _ = find()
    same(session[1:5] + session[6:], (APP, 4, 1, 0x41, "Café".encode(), b"rules"))
    link = connect()
    link.expect(record(WELCOME, 256, 4, b"Me", b"Me", u32(4) + b"info"))
    link.create("Zoë".encode(), u32(2) + b"zz" + b"ticket")
    link.expect(data(256, 257, b"two parts"))
    link.send(data(257, 0, b"keep"), record(PLAYER_SET, 257, 0, b"Zed", b"", u32(100) + b"short"))
    link.expect(frame(SESSION, session_record(session._replace(cur_players=2, name=b"New"))))


def game_unwanted_joiner():
    link = connect()
    same(link.read()[0], WELCOME)
    link.send(record(CREATE_REQ, 0, 0, b"Eve", b"", b""), data(257, 0, b"let me in"))
    link.expect(frame(PLAYER_ID, u32(257)), frame(PLAYER_GONE, u32(257)))


def game_joiner_that_says_goodbye():
    link = connect()
    same(link.read()[0], WELCOME)
    link.create(b"Eve")
    link.expect(data(256, 257, b"hello"))
    link.send(data(257, 256, b"bye"))
    link.close()


def game_passer_by():
    link = connect()
    same(link.read()[0], WELCOME)
    link.send(record(CREATE_REQ, 0, 0, b"Eve", b"", b""), frame(DESTROY_REQ, u32(257)))
    link.expect(frame(PLAYER_ID, u32(257)))


COME_AND_GO = record(PLAYER_NEW, 300, 0, b"", b"", b"") + frame(PLAYER_GONE, u32(300))


def game_host_of_passers_by():
    link = Host(SESSION_THERE).accept()
    link.send(COME_AND_GO * 3, frame(WELCOME))
    same(link.read()[0], CREATE_REQ)
    link.send(frame(PLAYER_ID, u32(257)))
    link.expect_end()


def game_host_with_a_regular():
    server = Host(SESSION_THERE)
    while True:
        link = server.accept()
        link.send(frame(WELCOME))
        same(link.read()[0], CREATE_REQ)
        link.send(frame(PLAYER_ID, u32(257)))
        link.expect_end()


def game_host_that_is_full():
    link = Host(SESSION_THERE).accept()
    link.send(frame(WELCOME, player_record(OUR_HOST)), data(256, 0, b"nobody else"))
    same(link.read()[0], CREATE_REQ)
    link.expect_end()


def game_host_that_turns_players_away():
    link = Host(SESSION_THERE).accept()
    link.send(frame(WELCOME, player_record(OUR_HOST)))
    same(link.read()[0], CREATE_REQ)
    link.send(frame(PLAYER_ID, u32(257)))
    time.sleep(0.02)
    link.send(frame(PLAYER_GONE, u32(257)))
    link.expect_end()


def game_host_that_floods_instead_of_welcoming():
    link = Host(SESSION_THERE).accept()
    burst = COME_AND_GO * 10000
    taken = 0
    try:
        while True:
            link.send(burst)
            taken += len(burst)
    except ConnectionError:
        pass
    assert taken < 64 << 20, f"{taken} bytes"


def game_host():
    def answers(session):
        other = session._replace(instance=b"O" * 16, app=b"O" * 16, port=0)
        return [b"CDPR" + session_record(s) for s in (other, session)]

    link = Host(SESSION_THERE, answers).accept()
    link.send(frame(WELCOME, player_record(OUR_HOST)))
    link.expect(record(CREATE_REQ, 0, 0, b"Me", b"Me", u32(4) + b"info" + b"ticket"))
    link.send(frame(PLAYER_ID, u32(257)))
    link.expect(data(257, 256, b"change it"))
    link.send(frame(SESSION, session_record(SESSION_THERE._replace(name=b"Changed"))))
    link.expect(record(PLAYER_SET, 257, 0, b"Renamed", b"Renamed", u32(4) + b"info" + b"ticket"))
    link.send(frame(PLAYER_GONE, u32(257)))
    link.expect_end()


globals()[sys.argv[1]]()
