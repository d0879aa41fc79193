import { createHash } from 'node:crypto'
import { textOf, type Frame } from '../frame'
import { challengeDevice } from './device-key'
import { hashSecret, isSecret, type SecretHash } from './secret'

export interface StoredClient {
  id: string
  name: string
  key: string
  lastSeenAt?: string
  /** The public key of the client's device. */
  device?: string
  /** What the device is asked at an opening, and its expected answer. */
  challenge?: { epk: string; secret: SecretHash }
}

/** The id that the node gives to the owner of a public key. */
export function clientIdOf(publicKey: string): string {
  return createHash('sha256').update(publicKey).digest('hex').slice(0, 32)
}

/** The clients that may open a session without a password. */
export class AccessList {
  constructor(readonly clients: StoredClient[]) {}

  find(id: unknown): StoredClient | undefined {
    return this.clients.find((client) => client.id === id)
  }

  /** Adds the client of a card, in place of what was known about the same key. */
  admit(card: Frame): StoredClient {
    const key = textOf(card.key)
    const client: StoredClient = { id: clientIdOf(key), key, name: textOf(card.name) || 'KIV' }
    if (textOf(card.device)) client.device = textOf(card.device)
    this.remove(client.id)
    this.clients.push(client)
    return client
  }

  remove(id: unknown): boolean {
    const index = this.clients.findIndex((client) => client.id === id)
    if (index >= 0) this.clients.splice(index, 1)
    return index >= 0
  }

  /** Lets the devices open the vault from now on. Only an open vault can do that. */
  challengeDevices(): void {
    for (const client of this.clients) {
      if (!client.device || client.challenge) continue
      try {
        const { epk, secret } = challengeDevice(client.device)
        client.challenge = { epk, secret: hashSecret(secret) }
      } catch {
        delete client.device // Not a key.
      }
    }
  }

  opensByDevice(id: unknown, secret: string): boolean {
    const challenge = this.find(id)?.challenge
    return challenge !== undefined && isSecret(secret, challenge.secret)
  }
}
