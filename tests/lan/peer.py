"""The LAN protocol as another build speaks it. It shares nothing with src/lan/, on purpose."""

import collections
import os
import socket
import struct
import threading
import time

PORT = int(os.environ.get("QV_TEST_LAN_PORT", 47624))
PATIENCE = 60
LONGEST = 33554428  # of a frame's type and payload together

WELCOME, CREATE_REQ, PLAYER_ID, PLAYER_NEW, PLAYER_GONE, DATA, DESTROY_REQ, PLAYER_SET, SESSION = range(1, 10)

Session = collections.namedtuple("Session", "instance app max_players cur_players flags port name data")
Player = collections.namedtuple("Player", "id flags short_name long_name data")

SESSION_RECORD = struct.Struct("<16s16sIIIH64sI1024s")
PLAYER_HEAD = struct.Struct("<II64s64sI")


def same(got, wanted):
    assert got == wanted, f"got {got!r:.600}, wanted {wanted!r:.600}"


def u32(*values):
    return struct.pack(f"<{len(values)}I", *values)


def session_record(s, claimed_size=None):
    return SESSION_RECORD.pack(*s[:-1], claimed_size or len(s.data), s.data)


def read_session(record):
    *head, name, size, data = SESSION_RECORD.unpack(record)
    return Session(*head, name.rstrip(b"\0"), data[:size])


def player_record(p, claimed_size=None):
    return PLAYER_HEAD.pack(*p[:-1], claimed_size or len(p.data)) + p.data


def frame(kind, payload=b""):
    return struct.pack("<IB", 1 + len(payload), kind) + payload


def data(sender, target, text):
    return frame(DATA, u32(sender, target) + text)


class Link:
    """One TCP connection, from either end."""

    def __init__(self, sock):
        self.sock = sock
        sock.settimeout(PATIENCE)
        sock.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
        self.stream = sock.makefile("rb")

    def send(self, *frames):
        self.sock.sendall(b"".join(frames))

    def read(self):
        length, kind = struct.unpack("<IB", self.stream.read(5))
        return kind, self.stream.read(length - 1)

    def expect(self, *frames):
        for wanted in frames:
            same(frame(*self.read()), wanted)

    def expect_end(self):
        try:
            same(self.stream.read(1), b"")
        except ConnectionResetError:
            pass

    def create(self, name, blob=b""):
        """Asks for a player and gives its id."""
        self.send(frame(CREATE_REQ, player_record(Player(0, 0, name, name, blob))))
        while (answer := self.read())[0] != PLAYER_ID:
            pass
        return struct.unpack("<I", answer[1])[0]

    def close(self):
        self.stream.close()
        self.sock.close()


def find(address="127.0.0.1"):
    """The first session that answers, and its host's address."""
    with socket.socket(type=socket.SOCK_DGRAM) as udp:
        udp.setsockopt(socket.SOL_SOCKET, socket.SO_BROADCAST, 1)
        udp.settimeout(0.05)
        deadline = time.monotonic() + PATIENCE
        while time.monotonic() < deadline:
            udp.sendto(b"CDPQ", (address, PORT))
            try:
                answer, (host, _) = udp.recvfrom(4096)
            except socket.timeout:
                continue
            same((answer[:4], len(answer)), (b"CDPR", 1142))
            return read_session(answer[4:]), host
    raise TimeoutError("no session answers")


def connect():
    session, host = find()
    return Link(socket.create_connection((host, session.port)))


def join(name, blob=b""):
    """A connection that has a player, and the player's id."""
    link = connect()
    same(link.read()[0], WELCOME)
    return link, link.create(name, blob)


class Host:
    """Answers every query with the datagrams that `answers` makes of the session."""

    def __init__(self, session, answers=lambda s: [b"CDPR" + session_record(s)]):
        self.listener = socket.create_server(("", 0))
        self.listener.settimeout(PATIENCE)
        self.session = session._replace(port=self.listener.getsockname()[1])
        self.udp = socket.socket(type=socket.SOCK_DGRAM)
        self.udp.setsockopt(socket.SOL_SOCKET, socket.SO_REUSEADDR, 1)
        self.udp.bind(("", PORT))
        threading.Thread(target=self.answer, args=(answers(self.session),), daemon=True).start()

    def answer(self, datagrams):
        while True:
            query, sender = self.udp.recvfrom(4096)
            for datagram in datagrams if query == b"CDPQ" else []:
                self.udp.sendto(datagram, sender)

    def accept(self):
        return Link(self.listener.accept()[0])
