import type { ChatService } from '@/chat/chat-service'
import type { CollectionsSource, CommandBackends } from '../deps'

type Engine = Pick<ChatService, 'collections' | 'db'>

export const collectionsSource = ({ collections, db }: Engine): CollectionsSource => ({
  db,
  service: collections,
  onChanged: collections.onChange,
})

/** Implements the collection commands on top of the in-page engine. */
export const collectionCommands = ({
  collections,
}: Engine): Pick<CommandBackends, 'declareCollection' | 'writeCollection'> => ({
  declareCollection: ({ chat, owner, name, title, description, delete: del }) =>
    collections.declare(chat, { owner, name, title, description, del }),
  async writeCollection({ chat, owner, name, key, pointer, state, now, setAt }) {
    const place = { owner: owner || (await collections.ownDid(chat)), name }
    const fields = { ...place, key, body: { t: pointer, s: state } }
    await collections.write(chat, fields, { now, setAt })
  },
})
