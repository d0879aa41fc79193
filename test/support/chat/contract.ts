/*
 * Assembles what a LocalClient needs to run commands and read data directly on one ChatService in
 * the same process. The command groups are built on the same service and merged into one table,
 * next to sources that ask `me` for the current user.
 */
import type { ChatService } from '@/chat/chat-service'
import type { CommandBackends } from '@/client/local/backends/command-backends'
import type { LocalClientDeps } from '@/client/local/local-client-deps'
import { poolBackends } from '@/client/local/backends/pools'
import type { AvatarRow } from '@/keys/rows'
import { chatCommands } from '@/client/local/backends/chats'
import { collectionCommands } from '@/client/local/backends/collections'
import { fileCommands } from '@/client/local/backends/files'
import { membershipCommands } from '@/client/local/backends/membership'
import { messageCommands } from '@/client/local/backends/messages'
import { engineSources } from '@/client/local/backends/sources'
import { WAIT_LIMIT_MS } from '../wait-limit.mjs'

/** Builds client dependencies for one engine, covering what a basic conversation needs. */
export function contractDeps(service: ChatService, me: () => AvatarRow | null): LocalClientDeps {
  const { db, wsAdapter } = service
  // Partial, because only these groups are covered. A caller can spread more commands over them,
  // as AccountDevice does.
  const commands: Partial<CommandBackends> = {
    ...poolBackends({ db, router: wsAdapter.getPoolRouter() }),
    ...chatCommands(service),
    ...membershipCommands(service),
    ...messageCommands(service),
    ...fileCommands(service),
    ...collectionCommands(service),
  }
  // A change of user is never announced: onChanged ignores its listener and returns a function
  // that does nothing.
  return {
    ...engineSources(service, { current: me, onChanged: () => () => {} }),
    commands,
    // The app's own deadline would turn a slow machine into a refused command.
    deadlineMs: WAIT_LIMIT_MS,
  }
}
