# OpenStack Swift with its S3 interface, in one process on 127.0.0.1. The argument is a fresh folder for its data.
# Prints its port when it is ready, and ends when its input closes.
import os, sys, eventlet, eventlet.hubs, eventlet.wsgi
from unittest.mock import Mock
from swift.common import utils
utils.HASH_PATH_SUFFIX = b'test'
utils.eventlet_monkey_patch()
from swift.account.server import AccountController
from swift.container.server import ContainerController
from swift.obj.server import ObjectController
from swift.proxy.server import Application
from swift.common.middleware import tempauth
from swift.common.middleware.s3api.s3api import S3ApiMiddleware
from swift.common.ring import RingBuilder

folder = sys.argv[1]
os.makedirs(f'{folder}/disk')
conf = dict(devices=folder, swift_dir=folder, mount_check='no', account_autocreate='yes', fallocate_reserve='0',
            auth_pipeline_check='no', allow_multipart_uploads='no', user_a_b='probe-secret .admin')

def serve(app):
    socket = eventlet.listen(('127.0.0.1', 0))
    eventlet.spawn(eventlet.wsgi.server, socket, app, log_output=False)
    return socket.getsockname()[1]

for name, server in dict(account=AccountController, container=ContainerController, object=ObjectController).items():
    ring = RingBuilder(2, 1, 1)
    ring.add_dev(dict(region=1, zone=1, weight=1, ip='127.0.0.1', port=serve(server(conf)), device='disk'))
    ring.rebalance()
    ring.get_ring().save(f'{folder}/{name}.ring.gz')
auth = tempauth.TempAuth(Application(conf), conf)
auth.users['test'] = auth.users['a:b']
s3, cache = S3ApiMiddleware(auth, conf), Mock(**{'get.return_value': None})
print(serve(lambda env, start: s3({**env, 'swift.cache': cache}, start)), flush=True)
eventlet.hubs.trampoline(0, read=True)
