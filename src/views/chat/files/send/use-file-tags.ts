/*
 * Combines the tags read from a media file with the user's changes, and derives both what the
 * fields show and what is sent. A new file starts an asynchronous read that fills the read values,
 * while changes are looked up separately by file object. Values and cover prefer the change and
 * fall back to what was read, and extras passes on only what differs.
 */
import { computed, shallowReactive, shallowRef, watch } from 'vue'
import { editableTagFields } from '@/files/describe/info-blocks'
import { isPlayableMime, mimeOf } from '@/files/describe/media-types'
import { type PickedFile, pickedFromFile } from '@/files/describe/picked-file'
import { type MediaTags, readMediaTags } from '@/files/describe/tags/read-media-tags'
import { infoTagsOf, type TagField } from '@/protocol/events/info-tags'
import type { SendFilesOptions } from '@/stores/files/ports'

export type FileTags = ReturnType<typeof useFileTags>

interface Changes {
  /**
   * A missing key means an untouched field, and an empty string one that the user has emptied.
   */
  tags: Partial<Record<TagField, string>>
  cover?: PickedFile
}

/**
 * Reads the tags and cover of one audio or video file, and holds the user's changes to them. They stay with
 * the file, because the dialog may close without the user's doing and open again.
 */
export function useFileTags(file: () => PickedFile | undefined) {
  const read = shallowRef<MediaTags>({})
  // The keys are compared by identity, so the caller must pass the same PickedFile object again to
  // get its changes back.
  const changesByFile = new WeakMap<PickedFile, Changes>()
  const changes = computed(() => {
    const picked = file()
    const known = picked && changesByFile.get(picked)
    if (known) return known
    // Only the top level is reactive. The record is stored at the first look, so later edits land
    // in the object that a reopened dialog finds. Without a file it is not stored, and is lost at
    // the next change of file.
    const none = shallowReactive<Changes>({ tags: {} })
    if (picked) changesByFile.set(picked, none)
    return none
  })

  const mime = computed(() => mimeOf(file()?.mime, file()?.name))
  const fields = computed(() => (isPlayableMime(mime.value) ? editableTagFields(mime.value) : []))
  const readTags = computed(() => infoTagsOf(read.value.info))
  const readValue = (field: TagField): string => readTags.value[field]?.trim() ?? ''
  const readCover = computed(() => {
    const { cover } = read.value
    return cover && pickedFromFile(new File([cover], 'cover', { type: cover.type }))
  })

  watch(
    file,
    async (picked, _, onCleanup) => {
      // Reading may outlast the file's stay in the dialog. A late result must not replace the tags
      // of the next file.
      let isCurrent = true
      onCleanup(() => (isCurrent = false))
      // Clears the previous file's tags at once, so they are not shown during the read or for a
      // file that is not read.
      read.value = {}
      if (picked?.source.kind !== 'blob' || !fields.value.length) return
      const tags = await readMediaTags(picked.source.blob, mime.value, picked.name)
      if (isCurrent) read.value = tags
    },
    { immediate: true },
  )

  /** An emptied field counts as unchanged. */
  const sentValue = (field: TagField): string =>
    changes.value.tags[field]?.trim() || readValue(field)

  /** Returns the chosen cover and the changed fields. */
  function extras(): SendFilesOptions | undefined {
    // If "Rain" was read, typing " Rain " or only spaces gives "Rain" again, so the field is left
    // out.
    const edited = fields.value.flatMap((field) => {
      const value = sentValue(field)
      return value !== readValue(field) ? [[field, value] as const] : []
    })
    const edits = edited.length ? Object.fromEntries(edited) : undefined
    const { cover: artwork } = changes.value
    return edits || artwork ? { artwork, edits } : undefined
  }

  return {
    fields,
    blocks: computed(() => read.value.info ?? []),
    cover: computed(() => changes.value.cover ?? readCover.value),
    sentValue,
    // Unlike sentValue, this keeps an empty string and untrimmed text, so the user can empty a
    // field without the read value jumping back in.
    fieldValue: (field: TagField): string => changes.value.tags[field] ?? readValue(field),
    edit(field: TagField, value: string): void {
      // Replaces the whole object, because a change inside it would not be noticed by the shallow
      // reactive record.
      changes.value.tags = { ...changes.value.tags, [field]: value }
    },
    chooseCover(image: File): void {
      changes.value.cover = pickedFromFile(image)
    },
    extras,
  }
}
