import type { CallParticipant } from '@/calls/service/types'
import { useInterfaceLanguage } from '@/locales/language-choices'
import { useDisplayName } from '../people/display-name'

/** Names the people in the call of a chat. */
export function useCallNames(chatId: () => string) {
  const { t } = useInterfaceLanguage()
  const { displayName } = useDisplayName()

  const personName = (did: string, fallback?: string): string =>
    displayName(did, chatId(), fallback || undefined)

  return {
    personName,
    participantName(person: CallParticipant): string {
      if (!person.isSelf) return personName(person.did, person.name)
      return t(person.isThisDevice ? 'call.you' : 'call.you_other_device')
    },
  }
}
