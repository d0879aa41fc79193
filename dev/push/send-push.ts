import { generateRequestDetails } from 'web-push'

/** How a device can be reached, as it stands in the account's device records. */
export interface PushAddress {
  a: string
  wp: { p256dh: string; auth: string; vk: string; vp: string }
}

/** Pushes to a device as the account's history bot would, and returns the push service's status. */
export async function sendPush({ a, wp }: PushAddress, payload?: object): Promise<number> {
  const { endpoint, method, headers, body } = generateRequestDetails(
    { endpoint: a, keys: { p256dh: wp.p256dh, auth: wp.auth } },
    payload && JSON.stringify(payload),
    {
      vapidDetails: {
        subject: 'mailto:sender@example.org',
        publicKey: wp.vp,
        privateKey: wp.vk,
      },
    },
  )
  const sent = await fetch(endpoint, {
    method,
    headers: headers as Record<string, string>,
    ...(body && { body: new Uint8Array(body) }),
  })
  return sent.status
}
