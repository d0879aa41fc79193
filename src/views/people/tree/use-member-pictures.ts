import { computed } from 'vue'
import { useSetting } from '@/account/use-setting'
import { isPersonBlocked } from '@/stores/blocked-list'
import { screenState } from '@/stores/screen-state'
import { chatThatKnows } from '../display-name'

/** Maps each of the DIDs to the person's picture. Those who are not in the chat may have one in another. */
export function useMemberPictures(chatId: () => string, dids: () => Iterable<string>) {
  const { membershipCache } = screenState()
  const isOn = useSetting('showAvatarImages')

  return computed(() => {
    const pictures = new Map<string, string>()
    if (!isOn.value) return pictures
    membershipCache.versionOf(chatId())
    for (const did of new Set(dids())) {
      if (isPersonBlocked(did)) continue
      const member = membershipCache.get(chatId())?.get(did)
      const source = member?.isActive && member.hotPublicKey ? chatId() : chatThatKnows(did)
      const picture = source && membershipCache.resolveImage(source, did)
      if (picture) pictures.set(did, picture)
    }
    return pictures
  })
}
