"""Port 9223: forwards a connection to the browser's remote control if its first request carries the secret."""

import asyncio
import hmac
import os
import sys

HEAD_SECONDS = 5
HEAD_MAX_BYTES = 16384
CHUNK_BYTES = 65536
FORBIDDEN = b"HTTP/1.1 403 Forbidden\r\nContent-Length: 0\r\nConnection: close\r\n\r\n"

SECRET = os.environ.pop("NORV_CDP_SECRET", "").encode()


def has_secret(head):
    for line in head.split(b"\r\n")[1:]:
        name, _, value = line.partition(b":")
        if name.strip().lower() == b"x-norv-cdp" and hmac.compare_digest(value.strip(), SECRET):
            return True
    return False


async def copy(reader, writer):
    """Closes the writer at the end, which also ends the copy in the other direction."""
    try:
        while data := await reader.read(CHUNK_BYTES):
            writer.write(data)
            await writer.drain()
    except OSError:
        pass
    finally:
        writer.close()


async def serve(reader, writer):
    try:
        head = await asyncio.wait_for(reader.readuntil(b"\r\n\r\n"), HEAD_SECONDS)
        if len(head) > HEAD_MAX_BYTES:
            return
        if not has_secret(head):
            writer.write(FORBIDDEN)
            await writer.drain()
            return
        from_browser, to_browser = await asyncio.open_connection("127.0.0.1", 9222)
        to_browser.write(head)
        await asyncio.gather(copy(reader, to_browser), copy(from_browser, writer))
    except (OSError, asyncio.TimeoutError, asyncio.IncompleteReadError, asyncio.LimitOverrunError):
        pass
    finally:
        writer.close()


async def main():
    server = await asyncio.start_server(serve, port=9223, limit=HEAD_MAX_BYTES)
    await server.serve_forever()


if not SECRET:
    sys.exit("norv-computer: NORV_CDP_SECRET fehlt — Fernsteuerung (CDP) bleibt von außen zu")
asyncio.run(main())
