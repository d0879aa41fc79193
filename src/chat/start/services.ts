import type { ChatContext } from '../context'

/** Makes and wires what the chat service needs for one identity. Runs again for each change. */
export async function startServices(context: ChatContext, avatarId: string): Promise<void> {
  context.currentAvatarId ||= avatarId
}
