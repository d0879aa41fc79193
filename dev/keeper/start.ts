import type { LobbyDescriptor } from '@/protocol/contact/keepers'
import { Lobby } from './lobby'
import { switchesFor } from './switches'

/** The cards of the running bots, under their names in the page's configuration. */
export interface BotCards {
  buddyLobby: LobbyDescriptor
}

/** Starts the development bots on a relay. `faults` names how the lobby and its keepers misbehave. */
export async function startBots(relayUrl: string, faults: readonly string[]): Promise<BotCards> {
  const switches = switchesFor(faults)
  const lobby = await Lobby.start(relayUrl)
  lobby.set(switches)
  return { buddyLobby: lobby.card }
}
