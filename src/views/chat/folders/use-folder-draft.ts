import { computed, shallowReactive, watch } from 'vue'
import { changedFields } from '@/base/values'
import type { FolderRow } from '@/storage/schema'
import { useFolderStore } from '@/stores/folders'
import { toggleFolderCondition } from '@/stores/folders/folder-rules'

/**
 * The folder editor's working copy. Its lists are replaced and never mutated, so no edit reaches
 * the stored folder before `save`. What has not been edited follows the stored folder.
 */
export function useFolderDraft(folder?: FolderRow) {
  const store = useFolderStore()
  let stored = fieldsOf(folder)
  const draft = shallowReactive({ ...stored })
  // Another device may change the folder meanwhile. Saving must not undo that.
  watch(
    () => store.folders.find(({ id }) => id === folder?.id),
    (row) => {
      if (!row) return
      const edits = changedFields(stored, draft)
      const [before, edited] = [stored.includedChatIds, draft.includedChatIds]
      stored = fieldsOf(row)
      const { includedChatIds, excludedChatIds } = stored
      Object.assign(draft, stored, edits, { includedChatIds, excludedChatIds })
      // The other device may have changed the same list, so only what was toggled here is repeated.
      for (const id of new Set([...before, ...edited])) {
        const isIn = edited.includes(id)
        if (isIn !== before.includes(id) && isIn !== includedChatIds.includes(id)) toggleChat(id)
      }
    },
  )
  const poolSlugs = computed(
    () => draft.conditions.find(({ type }) => type === 'pool')?.poolSlugs ?? [],
  )

  function setCondition(type: string, isOn: boolean): void {
    draft.conditions = toggleFolderCondition(draft.conditions, type, isOn)
  }

  function togglePool(slug: string): void {
    const slugs = toggled(poolSlugs.value, slug)
    draft.conditions = toggleFolderCondition(draft.conditions, 'pool', slugs.length > 0).map(
      (each) => (each.type === 'pool' ? { ...each, poolSlugs: slugs } : each),
    )
  }

  function toggleChat(chatId: string): void {
    draft.includedChatIds = toggled(draft.includedChatIds, chatId)
    if (draft.includedChatIds.includes(chatId))
      draft.excludedChatIds = draft.excludedChatIds.filter((id) => id !== chatId)
  }

  async function save(): Promise<FolderRow> {
    const { name, icon, ...rules } = draft
    const fields = { ...rules, name: name.trim(), icon: icon || undefined }
    // Another device may have deleted the folder meanwhile.
    if (!folder || !store.folders.some(({ id }) => id === folder.id))
      return store.createFolder(fields)
    await store.updateFolder(folder.id, fields)
    return { ...folder, ...fields }
  }

  return {
    draft,
    poolSlugs,
    isValid: computed(() => draft.name.trim() !== ''),
    hasCondition: (type: string) => draft.conditions.some((each) => each.type === type),
    setCondition,
    togglePool,
    toggleChat,
    save,
  }
}

const fieldsOf = (folder?: FolderRow) => ({
  name: folder?.name ?? '',
  icon: folder?.icon ?? '',
  conditions: folder?.conditions ?? [],
  includedChatIds: folder?.includedChatIds ?? [],
  excludedChatIds: folder?.excludedChatIds ?? [],
})

const toggled = (list: readonly string[], item: string): string[] =>
  list.includes(item) ? list.filter((each) => each !== item) : [...list, item]
