import { computed, shallowRef } from 'vue'
import { type ParticipantView, useParticipantsStore } from '@/stores/participants'
import { textFilter } from '@/text/text-filter'

export type SectionName = 'heard' | 'unknown' | 'former'

/** A line of the participants list: the heading of a section, or a member. */
export type ParticipantLine =
  | { key: string; section: SectionName; count: number }
  | { key: string; member: ParticipantView; name: string }

// `localeCompare` would create a collator for each comparison.
const collator = new Intl.Collator()

/** Sorts the store's members into the list's sections, as one flat list of lines. */
export function useParticipantSections(nameOf: (did: string, knownName?: string) => string) {
  const store = useParticipantsStore()
  const isFormerExpanded = shallowRef(false)

  const lineOf = (member: ParticipantView) => ({
    key: member.id,
    member,
    name: nameOf(member.avatarDid, member.currentName),
  })

  const former = computed(() => {
    const isWanted = textFilter(store.searchQuery)
    return store.formerParticipants
      .map(lineOf)
      .filter(({ name, member }) => isWanted(name, member.avatarDid))
  })

  const lines = computed((): ParticipantLine[] => {
    const current = store.filteredParticipants.map(lineOf)
    current.sort((a, b) => collator.compare(a.name, b.name))
    const heard = current.filter(({ member }) => member.presence !== 'unknown')
    const unknown = current.filter(({ member }) => member.presence === 'unknown')
    return [
      ...heading('heard', heard),
      ...heard,
      ...heading('unknown', unknown),
      ...unknown,
      ...heading('former', former.value),
      ...(isFormerExpanded.value ? former.value : []),
    ]
  })

  return { lines, isFormerExpanded }
}

const heading = (section: SectionName, { length: count }: readonly unknown[]): ParticipantLine[] =>
  count ? [{ key: section, section, count }] : []
