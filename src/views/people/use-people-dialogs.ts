import { ownIdentities } from '@/account/current-user'
import { useDialog } from '@/shell/dialogs/use-dialog'

/** Identifies a member by their chat and by their DID or avatar id. */
export interface MemberRef {
  chatId: string
  id: string
}

export type PeopleDialogs = ReturnType<typeof usePeopleDialogs>

/** The state of the participants list, participant card and invite tree. `PeopleHost` draws them. */
export function usePeopleDialogs() {
  const participants = useDialog<string>('participants')
  const inviteTree = useDialog<string>('invite-tree')
  const card = useDialog<MemberRef>('participant-card')

  return {
    dialogs: { participants, inviteTree, card },
    openParticipants: participants.open,
    openInviteTree: inviteTree.open,
    /** Opens the card for a name that was pressed in the timeline, unless it is the user's own. */
    openCard(chatId: string, id: string): void {
      const isOwn = ownIdentities().some((own) => own.id === id || own.did === id)
      if (!isOwn) card.open({ chatId, id })
    },
  }
}
