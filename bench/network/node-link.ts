/*
 * Measures two costs of the link between an app and a local node, in each case against a
 * hand-written counterpart: commands answered one after another, and a big chat list from its
 * arrival until a watcher has it. Loading the module starts a real node, connects a client to it
 * through a gate that takes the password, and opens a second, bare link to the same node. The node
 * then serves the command runs until `close` stops it. The list measure does not use the node: a
 * snapshot is sealed with a local key and handed to a scripted client.
 */
import { once } from 'node:events'
import { WebSocket } from 'ws'
import { LocalNode } from '@dev/node/node'
import { parseLinkHello } from '@/client/node/link/frames'
import { counterIv, deriveLinkChannel, SealedChannel } from '@/client/node/link/sealed-channel'
import type { NodeRecord } from '@/client/node/readers'
import { createClientIdentity } from '@/client/node/session/client-keys'
import { base64ToUint8Array } from '@/protocol/encoding'
import { connectPage } from '@test/support/node-page'
import { scriptedNode } from '@test/support/scripted-node'
import { bench } from '../bench'

const COMMANDS = 1000
const CHATS = 1000
const PASSWORD = 'correct horse'
const TEXT = 'Tea is ready, and the rain has stopped.'

// Older versions of Node have no socket of their own.
Object.assign(globalThis, { WebSocket })

const node = new LocalNode()
node.content.setState('chats', { chats: [] })
node.content.setAnswer('send', () => ({ message: 'id' }))
await node.start()
const { client, gate, close } = connectPage(node)
// The password can be given only once the gate asks for it, so this polls every 10 ms until it
// does.
while (!gate.isAsking()) await new Promise((next) => setTimeout(next, 10))
await gate.initialize(PASSWORD)

/** Speaks to the node without the app's session and client. */
async function openBareLink() {
  const socket = new WebSocket(node.endpoint().url!)
  // `once` listens from the moment of the call and keeps nothing from before. `receive` must
  // therefore be called before the awaited message can arrive.
  const receive = async () => JSON.parse(String((await once(socket, 'message'))[0])) as NodeRecord
  const hello = parseLinkHello((await receive()).hello)!
  const channel = await deriveLinkChannel(hello.kexRaw)
  const { publicKey } = await createClientIdentity()
  const proof = { method: 'password', password: PASSWORD, client: { name: 'bare', key: publicKey } }
  // The public key travels in plain beside the sealed proof, as the node needs it to derive the
  // same channel.
  const opening = { do: 'session.open', tag: 0, key: channel.publicKey }
  socket.send(JSON.stringify({ ...opening, proof: await channel.seal(proof) }))
  await channel.open(String((await receive()).enc))
  return {
    async ask(frame: object): Promise<unknown> {
      // Starts listening before sending. The other way round, an answer could arrive while nobody
      // listens, and `ask` would wait forever.
      const answer = receive()
      socket.send(JSON.stringify({ enc: await channel.seal(frame) }))
      return channel.open(String((await answer).enc))
    },
  }
}
const bareLink = await openBareLink()

const key = await crypto.subtle.generateKey({ name: 'AES-GCM', length: 256 }, false, [
  'encrypt',
  'decrypt',
])
/**
 * Both directions use the same key, so one channel can open what another has sealed. A fresh
 * channel starts its count anew, and the bare side relies on that: it decrypts with
 * `counterIv(0)`, which fits only the first frame of a channel.
 */
const newChannel = () => new SealedChannel('', new Uint8Array(), key, key)

const { client: mirror, receive } = scriptedNode()
let shown = 0
// This is the first watch of the scripted client, which `view: 1` in the snapshot addresses.
mirror.watch('chats', {}, (rows) => (shown = rows.length))

const sealSnapshot = () =>
  newChannel().seal({ view: 1, seq: 1, state: { chats: Array.from({ length: CHATS }, chatRow) } })

const chatRow = (_: unknown, at: number) => ({
  id: `dev:chat-${at}:2NEpo7TZRRrL`,
  title: `Chat ${at}`,
  kind: 'group',
  encryption: 'basic',
  invite: 'open',
  classKnown: true,
  unread: at % 5,
  read: 1_790_000_000_000_000,
  createdBy: 'did:kiv:avatar-9aqhqqx3ccjqtk3z8r4j0pctv8syhbfa',
  last: {
    ts: 1_790_000_000_000_000 - at,
    text: TEXT,
    author: 'Boris',
    message: { id: `message-${at}`, kind: 'text', author: 'Boris', text: TEXT },
  },
})

export default bench({
  in: 'node',
  async close() {
    // Calls the function from `connectPage`, not this method, whose name is no variable inside its
    // own body.
    close()
    await node.stop()
  },
  measures: [
    {
      name: `${COMMANDS} commands in turn, which the node answers at once`,
      atMost: 1.3,
      async bare() {
        for (let tag = 0; tag < COMMANDS; tag++)
          await bareLink.ask({ do: 'send', chat: 'tea', text: TEXT, origin: 'user', tag })
      },
      async ours() {
        for (let at = 0; at < COMMANDS; at++) {
          const answer = await client.command('send', { chat: 'tea', text: TEXT })
          if (!answer.ok) throw new Error(answer.message)
        }
      },
    },
    {
      name: `a list of ${CHATS} chats, from its arrival to the screens`,
      atMost: 2,
      async bare() {
        // Sealing happens before the clock starts, so only decryption, decoding and parsing count.
        const text = await sealSnapshot()
        const start = performance.now()
        const algorithm = { name: 'AES-GCM', iv: counterIv(0) }
        const opened = await crypto.subtle.decrypt(algorithm, key, base64ToUint8Array(text))
        JSON.parse(new TextDecoder().decode(opened))
        return performance.now() - start
      },
      async ours() {
        const text = await sealSnapshot()
        // Clears the count of the previous run, which would otherwise satisfy the check below even
        // if nothing arrived.
        shown = 0
        const start = performance.now()
        // The time is taken right after this call, so the watcher has to run synchronously within
        // it. If it did not, `shown` would still be 0 and the run would throw.
        receive((await newChannel().open(text)) as NodeRecord)
        const elapsed = performance.now() - start
        if (shown !== CHATS) throw new Error('The list did not arrive')
        return elapsed
      },
    },
  ],
})
