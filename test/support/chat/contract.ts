import type { ChatService } from '@/chat/service'
import type { CommandBackends, LocalClientDeps } from '@/client/local/deps'
import { poolBackends } from '@/client/local/backends/pools'
import type { AvatarRow } from '@/keys/ports'
import { chatCommands } from '@/client/local/backends/chats'
import { messageCommands } from '@/client/local/backends/messages'
import { engineSources } from '@/client/local/backends/sources'

/** Binds the client contract to one engine, as far as a first conversation needs it. */
export function contractDeps(service: ChatService, me: () => AvatarRow | null): LocalClientDeps {
  const { db, reactionService, wsAdapter } = service
  const commands: Partial<CommandBackends> = {
    ...poolBackends({ db, router: wsAdapter.getPoolRouter() }),
    ...chatCommands(service),
    ...messageCommands(service),
    addReaction: ({ chat, message, emoji }) => reactionService.addReaction(chat, message, emoji),
    removeReaction: ({ chat, message, emoji }) =>
      reactionService.removeReaction(chat, message, emoji),
  }
  return {
    ...engineSources(service, { current: me, onChanged: () => () => {} }),
    files: { db },
    // Whoever asks for the others is told that something broke.
    commands: commands as CommandBackends,
  }
}
