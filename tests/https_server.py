"""The server behind https_server.h.

usage: https_server.py FOLDER [CERTIFICATE KEY]

Prints its port. The path /a/b is answered from FOLDER/a%2Fb.body as FOLDER/a%2Fb.rule says.
"""
import http.server
import json
import pathlib
import re
import ssl
import sys
import threading

FOLDER = pathlib.Path(sys.argv[1])


class Handler(http.server.BaseHTTPRequestHandler):
    def do_GET(self):
        with open(FOLDER / "requests", "a") as log:
            log.write("|".join([self.path] + [f"{k}: {v}" for k, v in self.headers.items()]) + "\n")
        name = self.path[1:].replace("/", "%2F")
        try:
            body = (FOLDER / f"{name}.body").read_bytes()
            rule = json.loads((FOLDER / f"{name}.rule").read_text())
        except OSError:
            return self.answer(404, b"not found")
        if rule["redirect"]:
            return self.answer(302, b"moved", {"Location": rule["redirect"]})
        status, first, headers = rule["status"], 0, {}
        wanted = re.fullmatch(r"bytes=(\d+)-(\d*)", self.headers.get("Range", ""))
        if wanted and rule["ranges"] and status == 200:
            first, last = int(wanted[1]), min(int(wanted[2] or len(body)), len(body) - 1)
            if first > last:
                return self.answer(416, b"")
            headers["Content-Range"] = f"bytes {first}-{last}/{len(body)}"
            status, body = 206, body[first:last + 1]
        stop = max(rule["cut_at"], rule["stall_at"])
        sent = len(body) if stop < 0 else max(stop - first, 0)
        self.answer(status, body, headers, sent)
        if rule["stall_at"] >= 0 and sent < len(body):
            threading.Event().wait()

    def answer(self, status, body, headers=None, sent=None):
        self.send_response(status)
        for name, value in {"Content-Length": len(body), **(headers or {})}.items():
            self.send_header(name, value)
        self.end_headers()
        self.wfile.write(body[:sent])


class Server(http.server.ThreadingHTTPServer):
    request_queue_size = 64

    def server_bind(self):
        self.socket.bind(self.server_address)  # without asking a name server for our own name


server = Server(("127.0.0.1", 0), Handler)
if len(sys.argv) > 2:
    tls = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
    tls.load_cert_chain(*sys.argv[2:])
    server.socket = tls.wrap_socket(server.socket, server_side=True, do_handshake_on_connect=False)
print(server.socket.getsockname()[1], flush=True)
server.serve_forever()
