export const stopTracks = (stream: MediaStream | undefined): void =>
  stream?.getTracks().forEach((track) => track.stop())

/** Calls back when a device of the stream is unplugged or taken away, not when we stop it. */
export function onTrackLost(stream: MediaStream, callback: () => void): void {
  for (const track of stream.getTracks()) track.addEventListener('ended', callback, { once: true })
}

export const mayUseMicrophone = (): Promise<boolean> => mayUse(['microphone'], { audio: true })

export const mayUseCamera = (): Promise<boolean> =>
  mayUse(['camera', 'microphone'], { audio: true, video: true })

/** Returns whether the user allows the devices, asking them if necessary. */
async function mayUse(
  names: readonly PermissionName[],
  constraints: MediaStreamConstraints,
): Promise<boolean> {
  try {
    const answers = await Promise.all(names.map((name) => navigator.permissions.query({ name })))
    if (answers.every(({ state }) => state === 'granted')) return true
  } catch (error) {
    console.log('[Recorder] The browser does not tell the permissions:', error)
  }
  try {
    stopTracks(await navigator.mediaDevices.getUserMedia(constraints))
    return true
  } catch (error) {
    console.warn('[Recorder] The devices could not be opened:', error)
    return false
  }
}
