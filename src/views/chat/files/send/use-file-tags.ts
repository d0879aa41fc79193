import { computed, ref, shallowRef, watch } from 'vue'
import { editableTagFields } from '@/files/describe/info-blocks'
import { isPlayableMime, mimeOf } from '@/files/describe/media-types'
import { type PickedFile, pickedFromFile } from '@/files/describe/picked-file'
import { type MediaTags, readMediaTags } from '@/files/describe/tags/read-media-tags'
import { infoTagsOf, type TagField } from '@/protocol/events/info-tags'
import type { SendFilesOptions } from '@/stores/files/ports'

export type FileTags = ReturnType<typeof useFileTags>

/** Reads the tags and cover of one audio or video file, and holds the user's changes to them. */
export function useFileTags(file: () => PickedFile | undefined) {
  const read = shallowRef<MediaTags>({})
  const edited = ref<Partial<Record<TagField, string>>>({})
  const artwork = shallowRef<PickedFile>()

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
      let isCurrent = true
      onCleanup(() => (isCurrent = false))
      read.value = {}
      edited.value = {}
      artwork.value = undefined
      if (picked?.source.kind !== 'blob' || !fields.value.length) return
      const tags = await readMediaTags(picked.source.blob, mime.value, picked.name)
      if (isCurrent) read.value = tags
    },
    { immediate: true },
  )

  /** An emptied field counts as unchanged. */
  const sentValue = (field: TagField): string => edited.value[field]?.trim() || readValue(field)

  /** Returns the chosen cover and the changed fields. */
  function extras(): SendFilesOptions | undefined {
    const changes = fields.value.flatMap((field) => {
      const value = sentValue(field)
      return value !== readValue(field) ? [[field, value] as const] : []
    })
    const edits = changes.length ? Object.fromEntries(changes) : undefined
    return edits || artwork.value ? { artwork: artwork.value, edits } : undefined
  }

  return {
    fields,
    blocks: computed(() => read.value.info ?? []),
    cover: computed(() => artwork.value ?? readCover.value),
    sentValue,
    fieldValue: (field: TagField): string => edited.value[field] ?? readValue(field),
    edit: (field: TagField, value: string): void => void (edited.value[field] = value),
    chooseCover: (image: File): void => void (artwork.value = pickedFromFile(image)),
    extras,
  }
}
