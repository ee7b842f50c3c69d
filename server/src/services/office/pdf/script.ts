/**
 * The rendering script for Python 3.11 and WeasyPrint 57 in the agents' image. Its arguments are the base folder and
 * the allowed folders.
 *
 * The function `fetcher` loads every resource of a document. It allows files inside the allowed folders, https from
 * public addresses, and data URLs. Otherwise a document could include the agent's logins in the PDF, or reach the
 * daemon through the host's name in the container.
 */
export const SCRIPT = `
import http.client, ipaddress, logging, mimetypes, os, socket, ssl, stat, sys
from urllib.parse import unquote, urlsplit

from weasyprint import HTML, default_url_fetcher

MAX_FETCH = 20 * 1024 * 1024
FETCH_TIMEOUT_S = 10
NAT64 = ipaddress.ip_network('64:ff9b::/96')
# Special-purpose ranges that this version of Python takes for global.
NOT_GLOBAL = [ipaddress.ip_network(net) for net in ('192.0.0.0/24', '2002::/16', '3fff::/20', 'fec0::/10')]

BASE = sys.argv[1]
ROOTS = [os.path.realpath(root) for root in sys.argv[2:]]


def fetcher(url):
    scheme = urlsplit(url).scheme.lower()
    if scheme == 'data':
        return default_url_fetcher(url)
    if scheme == 'file':
        body, mime_type = local_file(url)
    elif scheme == 'https':
        body, mime_type = public_https(url)
    else:
        raise ValueError(f'nicht erlaubt: {scheme} (nur https, data und Dateien aus den Arbeitsordnern)')
    return {'string': body, 'mime_type': mime_type, 'redirected_url': url}


def local_file(url):
    parts = urlsplit(url)
    has_parameters = ';' in parts.path.rpartition('/')[2]
    if parts.netloc or parts.query or parts.fragment or has_parameters:
        raise ValueError(f'nicht erlaubt: {url}')
    path = os.path.realpath(unquote(parts.path))
    roots = [root for root in ROOTS if path == root or path.startswith(root + os.sep)]
    if not roots:
        raise ValueError(f'ausserhalb der Arbeitsordner: {path}')
    # The deepest root counts, because a run folder lies inside its project's hidden folder.
    below_root = path[len(max(roots, key=len)):]
    if any(name.startswith('.') for name in below_root.split(os.sep)):
        raise ValueError(f'versteckte Datei: {path}')
    # Opening a pipe would block without O_NONBLOCK.
    descriptor = os.open(path, os.O_RDONLY | os.O_NOFOLLOW | os.O_NONBLOCK)
    try:
        if not stat.S_ISREG(os.fstat(descriptor).st_mode):
            raise ValueError(f'keine Datei: {path}')
        with open(descriptor, 'rb', closefd=False) as file:
            return file.read(MAX_FETCH), mimetypes.guess_type(path)[0]
    finally:
        os.close(descriptor)


def public_https(url):
    parts = urlsplit(url)
    if not parts.hostname:
        raise ValueError(f'nicht erlaubt: {url}')
    # WeasyPrint percent-encodes the umlauts of a host name too.
    host = unquote(parts.hostname)
    port = parts.port or 443
    context = ssl.create_default_context()
    connection = http.client.HTTPSConnection(host, port, timeout=FETCH_TIMEOUT_S, context=context)
    try:
        # With a socket of its own, the connection never resolves the name a second time.
        connection.sock = connect(host, public_addresses(host, port))
        connection.sock = context.wrap_socket(connection.sock, server_hostname=host)
        target = (parts.path or '/') + (f'?{parts.query}' if parts.query else '')
        connection.request('GET', target, headers={'User-Agent': 'Norv-PDF'})
        with connection.getresponse() as response:
            if response.status != 200:
                raise ValueError(f'HTTP {response.status}: {url}')
            mime_type = (response.getheader('Content-Type') or '').partition(';')[0].strip()
            return response.read(MAX_FETCH), mime_type or None
    finally:
        connection.close()


def public_addresses(host, port):
    try:
        answers = socket.getaddrinfo(host, port, type=socket.SOCK_STREAM)
    except (OSError, ValueError):
        raise ValueError(f'nicht erreichbar: {host}') from None
    if not answers or not all(is_global(address[0]) for *_, address in answers):
        raise ValueError(f'nicht erlaubt: {host}')
    return answers


def is_global(text):
    address = ipaddress.ip_address(text.partition('%')[0])
    if address in NAT64:
        address = ipaddress.IPv4Address(address.packed[-4:])
    is_special = address.is_multicast or address.is_reserved or any(address in net for net in NOT_GLOBAL)
    return address.is_global and not is_special


def connect(host, answers):
    for family, kind, protocol, _, address in answers:
        candidate = None
        try:
            candidate = socket.socket(family, kind, protocol)
            candidate.settimeout(FETCH_TIMEOUT_S)
            candidate.connect(address)
            return candidate
        except OSError:
            if candidate:
                candidate.close()
    raise ValueError(f'nicht erreichbar: {host}')


def is_reported(record):
    # WeasyPrint gives the reason for a font that was not loaded only at the debug level.
    return record.levelno >= logging.WARNING or str(record.msg).startswith('Failed to load font')


handler = logging.StreamHandler(sys.stderr)
handler.addFilter(is_reported)
logger = logging.getLogger('weasyprint')
logger.addHandler(handler)
logger.setLevel(logging.DEBUG)

# Embedded fonts otherwise carry the current time, and the same document would appear in the chat a second time.
os.environ['SOURCE_DATE_EPOCH'] = '946684800'

html = sys.stdin.buffer.read().decode('utf-8')
document = HTML(string=html, base_url=BASE.rstrip('/') + '/', url_fetcher=fetcher).render()
# Both kinds of attachment would embed whole files in the PDF.
document.metadata.attachments = []
for page in document.pages:
    page.links = [link for link in page.links if link[0] != 'attachment']
document.write_pdf(sys.stdout.buffer)
`;
