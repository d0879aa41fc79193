/*
 * Checks that edits belong to one picked file object and return with it, after the dialog has been
 * empty or has shown another file.
 */
import { effectScope, nextTick, shallowRef } from 'vue'
import { expect, it, onTestFinished } from 'vitest'
import { type PickedFile, pickedFromFile } from '@/files/describe/picked-file'
import { useFileTags } from './use-file-tags'

it('keeps the changed tags and cover for when the dialog opens again with the same file', async () => {
  const pick = (name: string) => pickedFromFile(new File(['a'], name, { type: 'audio/mpeg' }))
  const song = pick('song.mp3')
  const shown = shallowRef<PickedFile | undefined>(song)
  const scope = effectScope()
  onTestFinished(() => scope.stop())
  const tags = scope.run(() => useFileTags(() => shown.value))!

  tags.edit('title', 'Rain')
  tags.chooseCover(new File(['b'], 'cover.png'))
  // The second pick has the same name, type and content as the song, yet starts without changes,
  // because they are looked up by object and not by name.
  for (const other of [undefined, pick('song.mp3')]) {
    shown.value = other
    await nextTick()
    expect(tags.extras()).toBeUndefined()
  }
  shown.value = song
  await nextTick()
  expect(tags.extras()).toMatchObject({ edits: { title: 'Rain' }, artwork: { name: 'cover.png' } })
})
