/*
 * Times the start of a client whose database holds 1,000 chats. The bare side proves its pool
 * credential on one socket and subscribes to the chats itself, while the other side lets the
 * router connect and report the pool as ready. Only the bare side stores the chats, so it has to
 * run first; the router's run throws if it reports another number.
 */
import { credentialOf, RawClient } from '@dev/relay/raw-client'
import { DEVELOPMENT_POOL } from '@dev/relay/pool'
import { db } from '@/storage/database'
import type { ChatRow } from '@/storage/schema'
import { bench } from '../bench'
import { createDevelopmentRouter } from '../support/development-router'

const chats = Array.from({ length: 1000 }, (_, index) => ({
  id: `dev:chat-${index}`,
  name: `Chat ${index}`,
  type: 'group',
  isArchived: false,
  createdAt: new Date(),
  lastMessage: { text: 'x'.repeat(80) },
})) as unknown as ChatRow[]

/**
 * Holds the promise of the write, so the chats are stored once per page and later runs just await
 * the settled result.
 */
let stored: Promise<unknown> | undefined

export default bench({
  in: 'chromium',
  measures: [
    {
      name: 'a pool with 1,000 chats, until it is ready',
      atMost: 2,
      async bare(relay) {
        await (stored ??= db.chats.bulkPut(chats))
        const start = performance.now()
        const socket = new WebSocket(relay)
        const visitor = await new RawClient(socket).opened()
        await visitor.prove([await credentialOf(DEVELOPMENT_POOL)])
        const rows = await db.chats.toArray()
        await new Promise<void>((all) => {
          // Counts messages of whatever kind, one for each subscription: with 1,000 rows, the
          // 1,000th message ends the wait. With no rows it would not end.
          let missing = rows.length
          socket.onmessage = ({ data }: MessageEvent<string>) => {
            JSON.parse(data)
            if (--missing === 0) all()
          }
          for (const { id } of rows) visitor.send('subscribe', { chatId: id })
        })
        const taken = performance.now() - start
        socket.close()
        return taken
      },
      async ours(relay) {
        const { router } = await createDevelopmentRouter(relay)
        // Listens before connecting, so that the event cannot pass unnoticed.
        const ready = new Promise<string[]>((resolve) =>
          router.onPoolReady((_, chatIds) => resolve(chatIds)),
        )
        const start = performance.now()
        await router.connectAll()
        if ((await ready).length !== chats.length) throw new Error('chats are missing')
        const taken = performance.now() - start
        router.halt()
        return taken
      },
    },
  ],
})
