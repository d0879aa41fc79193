/*
 * Checks subtitle conversion against a stubbed file service and a stubbed media loader. An
 * oversized file has to be turned down from its metadata alone, and a small one has to come back
 * as a URL with WebVTT behind it.
 */
import { effectScope } from 'vue'
import { expect, it, vi } from 'vitest'
import { filePorts } from '@/files/ports'
import type { FileService } from '@/files/service/file-service'
import { DOCUMENT_MAX_BYTES } from '@/media/documents/document-kind'
import { fileStorePorts } from '@/stores/files/ports'
import { fileRow } from '@test/support/files/file-row'
import { useSubtitleUrls } from './viewer-subtitles'

it('converts subtitles, and does not fetch a file that is too large for some', async () => {
  const sizes = new Map([
    ['subtitles', 100],
    ['flood', DOCUMENT_MAX_BYTES + 1],
  ])
  const files = {
    getFileMetadata: async (id: string) => fileRow({ id, chatId: 'chat', size: sizes.get(id)! }),
  }
  // The comma and the lone fraction digit exercise the rewriting of times: `00:00:01,5` becomes
  // `00:00:01.500`.
  const load = vi.fn(async () => new Blob(['00:00:01,5 --> 00:00:02,0\nHello']))
  // Nothing else is asked of the file service.
  fileStorePorts.fill({ whenFileService: async () => files as unknown as FileService })
  filePorts.fill({ nodeMedia: () => ({ load }) })

  const scope = effectScope()
  const urlOf = scope.run(() => useSubtitleUrls('chat'))!
  // The refused file is reported with `console.warn`, which would clutter the test output.
  vi.spyOn(console, 'warn').mockReturnValue()
  expect(await urlOf('flood')).toBeUndefined()
  expect(load).not.toHaveBeenCalled()
  // The URL has to be read before `scope.stop()`, which revokes it.
  const converted = await fetch((await urlOf('subtitles'))!)
  expect(await converted.text()).toBe('WEBVTT\n\n00:00:01.500 --> 00:00:02.000\nHello')
  scope.stop()
})
