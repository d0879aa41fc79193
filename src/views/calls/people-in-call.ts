import type { CallParticipant } from '@/calls/service/types'
import { useInterfaceLanguage } from '@/locales/language-choices'
import { callService } from '@/stores/calls'
import { useDisplayName } from '../people/display-name'

/** Whether a participant is this device. A local node leaves the own spot empty. */
export const isOwnSpot = ({ spot }: CallParticipant): boolean =>
  spot === (callService()?.selfSpot ?? '')

/** Names the people in the call of a chat. */
export function useCallNames(chatId: () => string) {
  const { t } = useInterfaceLanguage()
  const { displayName } = useDisplayName()

  const personName = (did: string, fallback?: string): string =>
    displayName(did, chatId(), fallback || undefined)

  return {
    personName,
    participantName(person: CallParticipant): string {
      if (person.did !== callService()?.selfDid) return personName(person.did, person.name)
      return t(isOwnSpot(person) ? 'call.you' : 'call.you_other_device')
    },
  }
}
