/*
 * Shows a video note whose stream address goes dead and is replaced, and checks that the player
 * moves to the new address and keeps its sound setting. The fake node and the test share the
 * variable address. At first it names an empty MediaSource, so playback is requested but no time
 * passes; once it names the film, isStreamLost reports the old address as lost and openStreamUrl
 * gives the new one.
 */
import { userEvent } from 'vitest/browser'
import { expect, it, onTestFinished } from 'vitest'
import { createApp, h } from 'vue'
import { filePorts } from '@/files/ports'
import { fileStorePorts } from '@/stores/files/ports'
import VideoNoteMessage from '@/views/messages/notes/VideoNoteMessage.vue'
import { until } from '../support/until'

const film = URL.createObjectURL(await (await fetch('/test/fixtures/media/film.mp4')).blob())

it.each([false, true])(
  'plays on from the address that a local node has after a restart (with sound: %s)',
  async (hasSound) => {
    // Nothing ever arrives from this one.
    const before = URL.createObjectURL(new MediaSource())
    let address = before
    const nodeMedia = {
      load: async () => undefined,
      openStreamUrl: async () => address,
      isStreamLost: async (url: string) => url !== address,
    }
    filePorts.fill({ nodeMedia: () => nodeMedia })
    fileStorePorts.fill({ nodeFiles: {} as never })
    // Such callbacks run in reverse order, so the app, registered later, is unmounted before its
    // ports are emptied.
    onTestFinished(() => {
      filePorts.fill({ nodeMedia: null })
      fileStorePorts.fill({ nodeFiles: null })
    })
    // Each case has its own id, so nothing remembered about the first note applies to the second.
    const file = { id: `note-${hasSound}`, isComplete: true, isUsable: true } as never
    const app = createApp(() =>
      h(VideoNoteMessage, {
        file,
        shape: 'circle',
        outline: undefined,
        thumbnail: undefined,
        duration: 60,
      }),
    )
    const root = document.body.appendChild(document.createElement('main'))
    app.mount(root)
    onTestFinished(() => app.unmount())
    const video = () => root.querySelector('video')
    await until(() => expect(video()).toMatchObject({ src: before, paused: false }))
    if (hasSound) await userEvent.click(root.querySelector('button')!)
    await until(() => expect(video()).toMatchObject({ muted: !hasSound }))

    address = film
    await until(() => expect(video()?.currentTime).toBeGreaterThan(0))
    expect(video()).toMatchObject({ src: film, muted: !hasSound })
  },
)
