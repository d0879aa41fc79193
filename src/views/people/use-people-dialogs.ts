import { ownIdentities } from '@/account/current-user'
import { useChatDialog } from '@/shell/dialogs/use-chat-dialog'
import { useParticipantsStore } from '@/stores/participants'

export type PeopleDialogs = ReturnType<typeof usePeopleDialogs>

/** The state of the participants list, participant card and invite tree. `PeopleHost` draws them. */
export function usePeopleDialogs() {
  const { loadParticipants } = useParticipantsStore()
  const participants = useChatDialog('participants')
  const inviteTree = useChatDialog('invite-tree')
  /** Its detail is the member's DID or avatar id. */
  const card = useChatDialog<string>('participant-card')

  return {
    dialogs: { participants, inviteTree, card },
    openInviteTree: inviteTree.open,

    openParticipants(chatId: string): void {
      loadParticipants(chatId)
      participants.open(chatId)
    },

    /** Opens the card for a name that was pressed in the timeline, unless it is the user's own. */
    openCard(chatId: string, id: string): void {
      if (ownIdentities().some((own) => own.id === id || own.did === id)) return
      loadParticipants(chatId)
      card.open(chatId, id)
    },
  }
}
