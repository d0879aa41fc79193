import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtemp, rm } from 'node:fs/promises'
import { createSocket } from 'node:dgram'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { IceServer } from '@/relay/frames'

const HOST = '127.0.0.1'
const USER = { username: 'dev', credential: 'dev-password' }
const START_LIMIT_MS = 10_000

export interface TurnOptions {
  /** How many connections it relays at once. Beyond, it answers with the error 486. */
  quota?: number
  /** Defaults to a free port. With that of a stopped server, calls find this one in its place. */
  port?: number
}

/** Starts a TURN server, which relays calls that find no direct path. */
export async function startTurnServer({ quota = 0, port: wanted }: TurnOptions = {}) {
  const folder = await mkdtemp(join(tmpdir(), 'kiv-turn-'))
  const port = wanted ?? (await freeUdpPort())
  const options = [
    `-n -L ${HOST} -E ${HOST} -p ${port} -a -u ${USER.username}:${USER.credential} -r dev`,
    // The port is free for UDP only: another program may use its number for TCP.
    '--no-tcp --no-tcp-relay',
    '--allow-loopback-peers --no-cli --no-tls --no-dtls --log-file stdout',
    `--pidfile ${join(folder, 'pid')} -b ${join(folder, 'users')} --total-quota ${quota}`,
  ]
  // The shell kills the server once its input ends, also because a failed test never stopped it.
  const script = `turnserver ${options.join(' ')} & read _; kill -9 $!`
  const shell = spawn('sh', ['-c', script], { stdio: ['pipe', 'ignore', 'ignore'] })
  const ended = once(shell, 'exit')
  await whenAnswering(port)
  const iceServer: IceServer = { urls: [`turn:${HOST}:${port}?transport=udp`], ...USER }
  return {
    port,
    /** For the relay's `iceServers`. */
    iceServer,
    /** Cuts all calls that it relays. */
    async stop(): Promise<void> {
      shell.stdin.end()
      await ended
      await rm(folder, { recursive: true, force: true })
    },
  }
}

async function freeUdpPort(): Promise<number> {
  const socket = createSocket('udp4').bind(0, HOST)
  await once(socket, 'listening')
  const { port } = socket.address()
  socket.close()
  return port
}

/** Sends STUN requests until one is answered. */
async function whenAnswering(port: number): Promise<void> {
  const socket = createSocket('udp4')
  const answered = once(socket, 'message')
  const request = Buffer.from('000100002112a442000102030405060708090a0b', 'hex')
  const deadline = Date.now() + START_LIMIT_MS
  try {
    for (;;) {
      if (Date.now() > deadline)
        throw new Error('The TURN server does not answer. Is coturn installed?')
      socket.send(request, port, HOST)
      if (await Promise.race([answered, sleep(100, false)])) return
    }
  } finally {
    socket.close()
  }
}
