"""launcher_ground.py DOWNLOADS OUT: a loopback server plays every host, well-behaved and not; the table of what the
launcher's downloads answered, and how long closing took, is printed and stays in OUT."""
import os
import pathlib
import shutil
import ssl
import subprocess
import sys
import threading
import time
from http.server import BaseHTTPRequestHandler, ThreadingHTTPServer

program, out = map(pathlib.Path, sys.argv[1:])
WHOLE = b"0123456789" * 20000
FAILED = "The download failed. Check your internet connection and try again."
asked = []
INVALID = "Not a valid web address."


class Host(BaseHTTPRequestHandler):
    def do_GET(self):
        page, _, target = self.path.strip("/").partition("?")
        asked.append(page)
        if page == "silent":
            time.sleep(600)
        elif page == "redirect":
            self.send_response(302)
            self.send_header("Location", target)
            self.end_headers()
        elif page == "endless":
            self.send_response(200)
            self.end_headers()
            while True:
                self.wfile.write(WHOLE)
        elif page == "missing":
            self.send_error(404)
        else:
            self.send_response(200)
            self.send_header("Content-Length", str(len(WHOLE)))
            self.end_headers()
            self.wfile.write(WHOLE[: len(WHOLE) if page.startswith("whole") else 1000])
            if page == "stuck":
                self.wfile.flush()
                time.sleep(600)

    def log_message(self, *words):
        pass


def serve(certificate=None):
    server = ThreadingHTTPServer(("127.0.0.1", 0), Host)
    server.daemon_threads = True
    server.handle_error = lambda *_: None
    if certificate:
        context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
        context.load_cert_chain(certificate, out / "key.pem")
        server.socket = context.wrap_socket(server.socket, server_side=True, do_handshake_on_connect=False)
    threading.Thread(target=server.serve_forever, daemon=True).start()
    return server.server_port


def start(*words):
    return subprocess.Popen([program, *words], env=os.environ | {"HOME": str(out), "CURL_HOME": str(out)}, cwd=out,
                            stdin=subprocess.PIPE, stdout=subprocess.PIPE, text=True)


shutil.rmtree(out, ignore_errors=True)
out.mkdir(parents=True)
subprocess.run(["openssl", "req", "-x509", "-newkey", "rsa:2048", "-nodes", "-days", "2", "-subj", "/CN=games.test",
                "-addext", "subjectAltName=DNS:games.test,DNS:other.test", "-keyout", out / "key.pem",
                "-out", out / "host.pem"], check=True, capture_output=True)
(out / ".curlrc").write_text(f'cacert = "{out}/host.pem"\nconnect-to = ":443:127.0.0.1:{serve(out / "host.pem")}"\n'
                             f'connect-to = ":80:127.0.0.1:{serve()}"\nnoproxy = "*"\n')
(out / "secret").write_text("of the player")

CASES = [  # what, address, bytes, answer, at least and at most so many seconds
    ("whole", "https://games.test/whole", len(WHOLE), "", 0, 90),
    ("whole, not encrypted", "http://games.test/whole", len(WHOLE), "", 0, 90),
    ("redirected", "https://games.test/redirect?https://other.test/whole", len(WHOLE), "", 0, 90),
    ("brackets are no pattern", "https://games.test/whole[1-3]{a,b}", len(WHOLE), "", 0, 90),
    ("cut off", "https://games.test/cut", 1000, FAILED, 0, 90),
    ("goes on for ever", "https://games.test/endless", (32 << 20) + 1, FAILED, 0, 90),
    ("missing", "https://games.test/missing", 0, FAILED, 0, 90),
    ("another host's certificate", "https://stranger.test/whole", 0, FAILED, 0, 90),
    ("redirected to where all can answer", "https://games.test/redirect?http://games.test/whole", 0, FAILED, 0, 90),
    ("redirected to a file", f"https://games.test/redirect?file://{out}/secret", 0, FAILED, 0, 90),
    ("a file", f"file://{out}/secret", 0, FAILED, 0, 90),
    ("an option is a host's name", "--version", 1000, FAILED, 0, 90),
    ("two words", "https://games.test/whole --version", 0, INVALID, 0, 15),
    ("a quote", "https://games.test/'", 0, INVALID, 0, 15),
    ("silent", "https://games.test/silent", 0, FAILED, 20, 110),
    ("silent after the first bytes", "https://games.test/stuck", 1000, FAILED, 20, 110),
]
table, wrong = [], 0
for case, line in zip(CASES, start(*(case[1] for case in CASES)).communicate()[0].splitlines()):
    what, _, size, answer, least, most = case
    seconds, received, answered = line.split("\t")
    right = int(received) == size and answered == answer and least <= float(seconds) <= most
    wrong += not right
    table.append(f"{what:36}{seconds:>5} s {received:>7} bytes  {answered or 'whole'}{'' if right else '  WRONG'}")
asked.clear()
closes = start("close", "https://games.test/silent", "https://games.test/stuck")
while len(asked) < 2 and closes.poll() is None:
    time.sleep(0.05)
closing = closes.communicate("\n")[0].strip() or "999"
table.append(f"closing during two silent downloads: {closing} s")
(out / "table.txt").write_text("\n".join(table) + "\n")
print("\n".join(table))
if wrong or len(table) != len(CASES) + 1 or float(closing) > 15:
    sys.exit("launcher_ground: not what the player should get")
