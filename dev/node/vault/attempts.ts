/*
 * Limits wrong passwords by a growing wait and wrong PINs by a fixed number of tries. A correct
 * password clears both counts, which is how a closed PIN opens again. The vault stores
 * `pinMisses`, while the password wait lives only in memory.
 */
import { Refused } from '../frame'
import { isSecret, type SecretHash } from './secret'

const MAX_PIN_MISSES = 5
const FIRST_WAIT_MS = 1000
const LONGEST_WAIT_MS = 60_000

/** Slows down the guessing of passwords, and closes the PIN after five misses. */
export class Attempts {
  pinMisses = 0
  #misses = 0
  #waitsUntil = 0

  get isPinClosed(): boolean {
    return this.pinMisses >= MAX_PIN_MISSES
  }

  checkPassword(password: unknown, expected: SecretHash | undefined): void {
    // A try during the wait is refused unread: it neither counts as a miss nor prolongs the wait.
    const retryAfterMs = this.#waitsUntil - Date.now()
    if (retryAfterMs > 0) throw new Refused('wait', 'too early', { retryAfterMs })
    if (!expected) throw new Refused('bad_proof', 'the vault has no password')
    if (typeof password !== 'string' || !password) throw new Refused('password_required')
    if (!isSecret(password, expected)) {
      // Waits run 1000, 2000, 4000 ms and so on; the seventh would be 64000 and is cut to 60000.
      const waitMs = Math.min(FIRST_WAIT_MS * 2 ** this.#misses++, LONGEST_WAIT_MS)
      this.#waitsUntil = Date.now() + waitMs
      throw new Refused('bad_password', 'wrong password', { retryAfterMs: waitMs })
    }
    this.#misses = 0
    this.pinMisses = 0
  }

  checkPin(pin: unknown, expected: SecretHash | undefined): void {
    if (!expected) throw new Refused('no_pin')
    if (this.isPinClosed) throw new Refused('pin_closed')
    if (typeof pin === 'string' && isSecret(pin, expected)) {
      this.pinMisses = 0
      return
    }
    this.pinMisses++
    throw new Refused(this.isPinClosed ? 'pin_closed' : 'bad_pin')
  }
}
