import type { CollectionRef } from '@/client/contract/types'

const SEPARATOR = '|'

/** Writes a playlist as one query value: its chat, its owner's DID and its name. */
export const playlistAddress = ({ chat, owner, name }: CollectionRef): string =>
  [chat, owner, name].join(SEPARATOR)

export function readPlaylistAddress(text: string): CollectionRef | undefined {
  const [chat, owner, name, ...rest] = text.split(SEPARATOR)
  return chat && owner && name && !rest.length ? { chat, owner, name } : undefined
}
