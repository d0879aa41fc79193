/*
 * Checks the form limits as a pure function and the picture cache against fake file access. The
 * fake hands out a data URL, so the real fetch and base64 steps run without a network. The cache
 * loads in the background, which is why the tests poll `avatarPicture` until the bytes arrive and
 * read the version to see when screens would render again.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { AvatarPictures, type PictureMetadata, pictureFormRefusal } from './pictures'
import { until } from '@test/support/until'

beforeEach(() => void vi.spyOn(console, 'warn').mockReturnValue())

// Both limits are inclusive: 2097152 bytes and a video of 5 seconds pass. The 3000000-byte case
// names no type and is still refused, since the size is checked first. Duration counts only for
// video, so a GIF of 6 seconds passes.
test.each<[PictureMetadata | undefined, string]>([
  [undefined, ''],
  [{ size: 2_097_152 }, ''],
  [{ size: 3_000_000 }, 'размер 3000000 Б больше предела 2097152 Б'],
  [{ mime: ' Image/PNG ', size: 2_097_152 }, ''],
  [{ mime: 'image/gif', duration: 6 }, ''],
  [{ mime: 'video/mp4', duration: 5 }, ''],
  [{ mime: 'image/bmp' }, 'форма "image/bmp" не годится в картинку'],
  [{ mime: 'image/png', size: 2_097_153 }, 'размер 2097153 Б больше предела 2097152 Б'],
  [{ mime: 'video/mp4', duration: 6 }, 'длительность 6 с больше предела 5 с'],
])('checks the type, size and duration of a picture file: %j', (form, refusal) => {
  expect(pictureFormRefusal(form)).toBe(refusal)
})

/** Fakes picture files that contain the bytes "tea" and have the given metadata. */
function picturesWith(forms: Record<string, PictureMetadata> = {}) {
  const pictures = new AvatarPictures()
  const release = vi.fn<() => void>()
  const acquireForViewer = vi.fn<AvatarPictures['files']['acquireForViewer']>(async () => ({
    url: 'data:image/png;base64,dGVh',
    release,
  }))
  pictures.files = {
    fileMetadata: async (fileId) => forms[fileId],
    acquireForViewer,
  }
  return { pictures, acquireForViewer, release }
}

test('reads a picture file once, and bumps the version once', async () => {
  const { pictures, acquireForViewer, release } = picturesWith()
  const before = pictures.trackAvatarPictures()
  // The first call starts the load. The next two find the file in `#loading` and start no other.
  for (let time = 0; time < 3; time++)
    expect(pictures.avatarPicture('chat', 'file')).toBeUndefined()
  await until(() => expect(pictures.avatarPicture('chat', 'file')).toBe('dGVh'))
  expect(pictures.trackAvatarPictures()).toBe(before + 1)
  expect(acquireForViewer).toHaveBeenCalledExactlyOnceWith('file', 'image', 'chat')
  expect(release).toHaveBeenCalledOnce()
})

test('never fetches a file of an unsupported type', async () => {
  const forms = { page: { mime: 'text/html' }, picture: { mime: 'image/png' } }
  const { pictures, acquireForViewer } = picturesWith(forms)
  expect(await pictures.avatarPictureBytes('chat', 'page')).toBeUndefined()
  expect(await pictures.avatarPictureBytes('chat', 'picture')).toBe('dGVh')
  // The page is refused on its metadata, before `acquireForViewer`, so the one call is for the
  // picture.
  expect(acquireForViewer).toHaveBeenCalledOnce()
})

test('retries a picture that could not be read', async () => {
  const { pictures, acquireForViewer, release } = picturesWith()
  // Fetching this URL fails after the lease was granted, so the lease must still be released in
  // the `finally` block.
  acquireForViewer.mockResolvedValueOnce({ url: 'nowhere:', release })
  pictures.avatarPicture('chat', 'file')
  await until(() => expect(release).toHaveBeenCalledOnce())
  await until(() => expect(pictures.avatarPicture('chat', 'file')).toBe('dGVh'))
  expect(release).toHaveBeenCalledTimes(2)
})

test('has the screens ask again for a picture that nobody could send yet', async () => {
  vi.useFakeTimers()
  const { pictures, acquireForViewer } = picturesWith()
  acquireForViewer.mockRejectedValueOnce(new Error('No holder'))
  const before = pictures.trackAvatarPictures()
  pictures.avatarPicture('chat', 'file')
  // The pause after a first failure is 5000 ms. The timer only bumps the version; the load itself
  // starts with the next `avatarPicture` call.
  await vi.advanceTimersByTimeAsync(5000)
  expect(pictures.trackAvatarPictures()).toBe(before + 1)
  vi.useRealTimers()
  await until(() => expect(pictures.avatarPicture('chat', 'file')).toBe('dGVh'))
})
