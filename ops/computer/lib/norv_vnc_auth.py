"""websockify's authentication plug-in: the live view needs the container's secret as a Basic login."""

import base64
import hmac
import os

from websockify.auth_plugins import AuthenticationError


class EnvAuth:
    def __init__(self, src=None):
        secret = os.environ.get("NORV_VNC_SECRET")
        if not secret:
            raise SystemExit("NORV_VNC_SECRET fehlt: websockify startet ohne Geheimnis nicht")
        self.expected = b"norv:" + secret.encode()

    def authenticate(self, headers, target_host, target_port):
        if not hmac.compare_digest(basic_login(headers.get("Authorization") or ""), self.expected):
            raise AuthenticationError(
                response_code=401,
                response_msg="Unauthorized",
                response_headers={"WWW-Authenticate": 'Basic realm="norv"'},
            )


def basic_login(header):
    scheme, _, value = header.strip().partition(" ")
    try:
        return base64.b64decode(value.strip(), validate=True) if scheme.lower() == "basic" else b""
    except ValueError:
        return b""
