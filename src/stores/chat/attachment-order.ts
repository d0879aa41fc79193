/*
 * Sorts a batch of files so that subtitles follow as parts of the video they belong to. Names are
 * compared without extension and case, first as they are and then without a language suffix.
 * Subtitles with no matching video stay standalone.
 */
import { omitNullish } from '@/base/values'
import type { AttachmentPart } from '@/client/contract/types'
import { withoutExtension } from '@/files/describe/file-names'
import { trackLanguageFromFileName } from '@/text/subtitles'

interface NamedFile {
  name: string
  mime: string
}

const VIDEO_NAME = /\.(avi|mkv|mp4|m4v|mov|webm|wmv|flv|ts|mts|m2ts|mpg|mpeg|ogv|3gp)$/i
const SUBTITLES_NAME = /\.(srt|vtt|sub|ass|ssa)$/i

/**
 * The name decides when the MIME type does not say video.
 */
const isVideo = ({ name, mime }: NamedFile) => mime.startsWith('video/') || VIDEO_NAME.test(name)
const baseOf = ({ name }: NamedFile): string => withoutExtension(name).toLowerCase()

/** Moves the subtitles that are named after a video of the batch to the end, as parts of it. */
export function orderAttachments<File extends NamedFile>(
  files: readonly File[],
): { file: File; part?: AttachmentPart }[] {
  const videoNamed = (base: string) => files.find((file) => isVideo(file) && baseOf(file) === base)

  function ownerOf(file: File): { video: File; lang?: string } | undefined {
    if (isVideo(file) || !SUBTITLES_NAME.test(file.name)) return undefined
    const namesake = videoNamed(baseOf(file))
    if (namesake) return { video: namesake }
    const lang = trackLanguageFromFileName(file.name)
    // Cuts off the language and the character before it: for "film.en" with the language "en", the
    // last 3 characters go, which leaves "film".
    const video = lang && videoNamed(baseOf(file).slice(0, -lang.length - 1))
    return video ? { video, lang } : undefined
  }

  const owners = files.map(ownerOf)
  const standalone = files.filter((_, index) => !owners[index])
  const parts = files.flatMap((file, index) => {
    const owner = owners[index]
    if (!owner) return []
    // Counts within the standalone files, which come first in the result, so the index also holds
    // there. A video has no owner itself and is therefore found. For film.srt, film.mp4 and
    // note.pdf, the result is film.mp4, note.pdf, film.srt, with ofIndex 0.
    const ofIndex = standalone.indexOf(owner.video)
    return { file, part: { ofIndex, role: 'subtitles', ...omitNullish({ lang: owner.lang }) } }
  })
  return [...standalone.map((file) => ({ file })), ...parts]
}
