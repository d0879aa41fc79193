import { computed } from 'vue'
import { useSetting } from '@/account/use-setting'
import { isPersonBlocked } from '@/stores/blocked-list'
import { screenState } from '@/stores/screen-state'

/** Maps each of the DIDs to the first picture that any chat's roster has for it. */
export function useMemberPictures(dids: () => Iterable<string>) {
  const { membershipCache } = screenState()
  const isOn = useSetting('showAvatarImages')

  return computed(() => {
    const pictures = new Map<string, string>()
    if (!isOn.value) return pictures
    const wanted = new Set(dids())
    membershipCache.trackVersion()
    for (const chatId of membershipCache.keys())
      for (const { did, avatarImage, avatarImageFile } of membershipCache.get(chatId)!.getAll()) {
        if (!(avatarImage || avatarImageFile) || !wanted.has(did) || isPersonBlocked(did)) continue
        const picture = membershipCache.resolveImage(chatId, did)
        if (!picture) continue
        pictures.set(did, picture)
        wanted.delete(did)
      }
    return pictures
  })
}
