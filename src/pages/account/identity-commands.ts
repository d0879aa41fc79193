// The identity of a local node changes through the client contract. The page's own identities are changed
// directly, with code that comes with this page. A command would first wait until the engine has loaded, and the
// avatar store until it has loaded this code, and the change would be lost if the user closed the page before that.

import { currentIdentity } from '@/account/current-user'
import {
  rememberAvatarImage,
  setAvatarImage,
  setAvatarLanguage,
  updateAvatar,
} from '@/account/identity/avatar-actions'
import { valueOrThrow } from '@/client/contract/value-or-throw'
import { checkProfileImage } from '@/client/local/profile-picture'
import { nodeFacade } from '@/client/node/current-node'
import { RefusedError } from '@/locales/refusal-words'
import { useChatStore } from '@/stores/chat'

export const isCurrentIdentity = (id: string): boolean => id === currentIdentity()?.id

export async function setIdentityName(id: string, name: string): Promise<void> {
  if (nodeFacade()) valueOrThrow(await useChatStore().facade.command('profile.name', { name }))
  else await updateAvatar(id, { name })
}

export async function setIdentityLanguage(id: string, lang: string): Promise<void> {
  if (nodeFacade()) valueOrThrow(await useChatStore().facade.command('profile.lang', { lang }))
  else await setAvatarLanguage(id, lang)
}

/** Sets an identity's picture to a base64 JPEG. An empty string removes the picture. */
export async function setIdentityImage(id: string, image: string): Promise<void> {
  if (nodeFacade()) valueOrThrow(await useChatStore().facade.command('profile.image', { image }))
  else {
    if (image) assertProfileImage(image)
    await setAvatarImage(id, image)
  }
  await rememberAvatarImage(id, image)
}

function assertProfileImage(image: string): void {
  const check = checkProfileImage(image)
  if (!check.valid) throw new RefusedError({ code: 'bad-image', message: check.error })
}
