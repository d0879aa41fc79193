// The current identity changes through the client contract, so that a local node can serve it too.
// Any other identity of the device changes through the avatar store.

import { currentIdentity } from '@/account/current-user'
import { valueOrThrow } from '@/client/contract/value-or-throw'
import { useAvatarStore } from '@/stores/avatar'
import { useChatStore } from '@/stores/chat'

export const isCurrentIdentity = (id: string): boolean => id === currentIdentity()?.id

export async function setIdentityName(id: string, name: string): Promise<void> {
  if (isCurrentIdentity(id))
    valueOrThrow(await useChatStore().facade.command('profile.name', { name }))
  else await useAvatarStore().updateAvatar(id, { name })
}

export async function setIdentityLanguage(id: string, lang: string): Promise<void> {
  if (isCurrentIdentity(id))
    valueOrThrow(await useChatStore().facade.command('profile.lang', { lang }))
  else await useAvatarStore().setAvatarLanguage(id, lang)
}

/** Sets an identity's picture to a base64 JPEG. An empty string removes the picture. */
export async function setIdentityImage(id: string, image: string): Promise<void> {
  const avatars = useAvatarStore()
  if (isCurrentIdentity(id))
    valueOrThrow(await useChatStore().facade.command('profile.image', { image }))
  else await avatars.setAvatarImage(id, image)
  await avatars.rememberAvatarImage(id, image)
}
