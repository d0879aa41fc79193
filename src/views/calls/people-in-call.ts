/*
 * Puts people in a call into words: the user's own devices get a translated "you" text, and
 * everybody else goes through the name lookup for the chat.
 */
import type { CallParticipant } from '@/calls/service/types'
import { useInterfaceLanguage } from '@/locales/language-choices'
import { usePersonName } from '../people/person-name'

/** Names the people in the call of a chat. */
export function useCallNames(chatId: () => string) {
  const { t } = useInterfaceLanguage()
  const names = usePersonName()

  // The chat id is asked for at each lookup, so names follow the chat when the getter's result
  // changes.
  const personName = (did: string, fallback?: string): string =>
    names.personName(chatId(), did, fallback)

  return {
    personName,
    participantName(person: CallParticipant): string {
      if (!person.isSelf) return personName(person.did, person.name)
      return t(person.isThisDevice ? 'call.you' : 'call.you_other_device')
    },
  }
}
