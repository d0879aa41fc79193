import type { PeerCard } from '@/protocol/contact/cards'
import type { LobbyDescriptor } from '@/protocol/contact/keepers'
import { Lobby } from './lobby'
import { StickerBot } from './stickers/sticker-bot'
import { switchesFor } from './switches'

/** The cards of the running bots, under their names in the page's configuration. */
export interface BotCards {
  buddyLobby: LobbyDescriptor
  stickerService: PeerCard
}

export interface BotFaults {
  /** How the lobby and its keepers misbehave. */
  keeper: readonly string[]
  /** How the sticker bot misbehaves. */
  stickers?: string | undefined
}

/** Starts the development bots on a relay. */
export async function startBots(relayUrl: string, faults: BotFaults): Promise<BotCards> {
  const switches = switchesFor(faults.keeper)
  const lobby = await Lobby.start(relayUrl)
  lobby.set(switches)
  const stickers = await StickerBot.start(relayUrl)
  stickers.setFault(faults.stickers)
  return { buddyLobby: lobby.card, stickerService: stickers.card }
}
