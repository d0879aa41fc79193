/*
 * Checks which of a chat's two picture fields counts, and how its base64 text becomes a typed data
 * URL.
 */
import { expect, it } from 'vitest'
import { chatPictureDataUrl, chatPictureMime, pictureSourceOf } from './chat-picture'

/**
 * The times are equal, so the ids break the tie: "c" sorts after "b", which makes `late` the newer
 * clock.
 */
const [early, late] = [
  { ts: 1, id: 'b' },
  { ts: 1, id: 'c' },
]

it.each<[object, string]>([
  [{}, 'none'],
  [{ avatar: 'x' }, 'bytes'],
  [{ avatar: 'x', pictureFile: 'f', avatarClock: late, pictureFileClock: early }, 'bytes'],
  [{ avatar: 'x', pictureFile: 'f', avatarClock: early, pictureFileClock: late }, 'file'],
  [{ avatar: 'x', pictureFile: '', pictureFileClock: early }, 'none'],
])('takes the picture of the chat %o from the source "%s"', (fields, source) => {
  expect(pictureSourceOf({ id: 'tea', ...fields })).toBe(source)
})

// The web address is not valid base64, so its type stays unknown and it ends up as mere content of
// a data URL, which requests nothing.
it.each([
  ['data:image/png;base64,AAAA', 'image/png', 'data:image/png;base64,AAAA'],
  ['/9j/AAAA', 'image/jpeg', 'data:image/jpeg;base64,/9j/AAAA'],
  ['GkXfowAA', 'video/webm', 'data:video/webm;base64,GkXfowAA'],
  [
    'https://a.example',
    'application/octet-stream',
    'data:application/octet-stream;base64,https://a.example',
  ],
])('turns the chat picture %s into a data URL of type %s', (avatar, mime, url) => {
  const chat = { id: 'tea', avatar }
  expect([chatPictureMime(chat), chatPictureDataUrl(chat)]).toEqual([mime, url])
})
