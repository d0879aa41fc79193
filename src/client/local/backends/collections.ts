/*
 * Binds the collection commands and the screens' collection source to one engine object. Declaring
 * and writing both end in its `collections` service, which also reports changes.
 */
import type { ChatService } from '@/chat/chat-service'
import type { CommandParams } from '../../contract/types'
import type { CollectionsSource } from '../deps'

type Engine = Pick<ChatService, 'collections' | 'db'>

export const collectionsSource = ({ collections, db }: Engine): CollectionsSource => ({
  db,
  service: collections,
  onChanged: collections.onChange,
})

/** Implements the collection commands on top of the in-page engine. */
export const collectionCommands = ({ collections }: Engine) => ({
  declareCollection: ({
    chat,
    owner,
    name,
    title,
    description,
    delete: del,
  }: CommandParams['collection.declare']) =>
    collections.declare(chat, { owner, name, title, description, del }),
  async writeCollection({
    chat,
    owner,
    name,
    key,
    pointer,
    state,
    now,
    setAt,
  }: CommandParams['collection.write']) {
    // An empty `owner` counts as absent because of `||`, so both cases write to the collection of
    // the user's own DID in this chat.
    const place = { owner: owner || (await collections.ownDid(chat)), name }
    const fields = { ...place, key, body: { t: pointer, s: state } }
    await collections.write(chat, fields, { now, setAt })
  },
})
