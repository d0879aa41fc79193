/*
 * Checks how `ChatRoster` merges seats loaded in bulk with the joins, exits and mutes that come
 * later. Each test builds its own roster through `rosterOf`, then feeds it updates or reads it
 * back. Whether someone is a member depends on the dates of joins and exits, so the small day
 * numbers can be read as a timeline. The last test covers the cached lists, which callers may
 * compare by identity.
 */
import { describe, expect, it } from 'vitest'
import { ChatRoster } from './roster'
import type { Seat } from '../membership/seats'

const day = (at: number): Date => new Date(Date.UTC(2026, 0, at))

/**
 * The id combines member and day, so one member can hold several distinct seats.
 */
const seat = (avatarDid: string, at: number, more: Partial<Seat> = {}): Seat => ({
  id: `${avatarDid}-${at}`,
  chatId: 'chat',
  avatarId: avatarDid,
  avatarDid,
  avatarName: avatarDid,
  hotPublicKey: `key of ${avatarDid}`,
  isActive: true,
  introducedAt: day(at),
  roles: ['member'],
  ...more,
})

const left = (at: number): Partial<Seat> => ({
  isActive: false,
  leftAt: day(at),
  leftReason: 'left',
})

function rosterOf(...seats: Seat[]): ChatRoster {
  const roster = new ChatRoster()
  roster.loadFromIntroductions(seats)
  return roster
}

describe('ChatRoster', () => {
  it('reactivates a former member only for a join later than their exit', () => {
    const roster = rosterOf(seat('boris', 1))
    // An exit on day 0 predates the join on day 1, so it cannot end this stay.
    expect(roster.deactivate('boris', { leftAt: day(0), reason: 'left' })).toBe(false)
    const exit = { leftAt: day(5), reason: 'removed', removedBy: 'anna' } as const
    expect(roster.deactivate('boris', exit)).toBe(true)
    // A repeated exit must not move the date: later joins are compared with day 5, not day 6.
    expect(roster.deactivate('boris', { ...exit, leftAt: day(6) })).toBe(false)

    // A join at the very moment of the exit does not count as later. The name is still updated,
    // and false only means that the member was already known.
    expect(roster.addMember({ did: 'boris', joinedAt: day(5), name: 'Boris' })).toBe(false)
    const former = { isActive: false, leftAt: day(5), removedBy: 'anna', name: 'Boris' }
    expect(roster.get('boris')).toMatchObject(former)

    roster.addMember({ did: 'boris', joinedAt: day(6), inviterDid: 'clara' })
    const { leftAt, leftReason, removedBy, ...present } = roster.get('boris')!
    expect([leftAt, leftReason, removedBy]).toEqual([undefined, undefined, undefined])
    expect(present).toMatchObject({ isActive: true, joinedAt: day(6), inviterDid: 'clara' })
  })

  it('keeps the fields that an update omits, and holds only one picture', () => {
    const roster = rosterOf(seat('anna', 1, { avatarImage: 'bytes', roles: ['creator'] }))
    // Empty strings and an empty role list count as omitted, so they cannot erase known values.
    roster.addMember({ did: 'anna', joinedAt: day(1), name: '', hotPublicKey: '', roles: [] })
    expect(roster.get('anna')).toMatchObject({
      name: 'anna',
      hotPublicKey: 'key of anna',
      roles: ['creator'],
      avatarImage: 'bytes',
    })
    roster.addMember({ did: 'anna', joinedAt: day(1), avatarImageFile: 'file' })
    const { avatarImage, avatarImageFile } = roster.get('anna')!
    expect([avatarImage, avatarImageFile]).toEqual([undefined, 'file'])
    expect(roster.getCreator()).toBe('anna')
  })

  it('drops from a name what would turn or break the sentence around it', () => {
    const roster = rosterOf(seat('anna', 1, { avatarName: '\u202EAnna\n\nBoris' }))
    expect(roster.get('anna')?.name).toBe('AnnaBoris')
    roster.addMember({ did: 'anna', joinedAt: day(1), name: '\u2067Anna' })
    expect(roster.get('anna')?.name).toBe('Anna')
  })

  it('builds members from all their seats, ordered by first join', () => {
    // Boris holds two seats: the open one from day 6 supplies his data, while the closed one from
    // day 2 fixes his place before Clara.
    const roster = rosterOf(
      seat('dan', 4, { isActive: false }),
      seat('clara', 3, left(8)),
      seat('boris', 6),
      seat('boris', 2, left(5)),
      seat('anna', 1, { roles: ['creator'] }),
      seat('eve', 7, left(9)),
    )
    expect(roster.getAll().map(({ did }) => did)).toEqual(['anna', 'boris', 'clara', 'dan', 'eve'])
    expect(roster.getActiveDids()).toEqual(['anna', 'boris'])
    expect(roster.get('boris')?.joinedAt).toEqual(day(6))
    // Dan's seat is closed without an exit date, which sorts as 0 and puts him last.
    expect(roster.getFormer().map(({ did, leftAt }) => [did, leftAt])).toEqual([
      ['eve', day(9)],
      ['clara', day(8)],
      ['dan', undefined],
    ])
  })

  it('returns the same arrays until the roster changes', () => {
    const seats = [seat('anna', 1), seat('boris', 2, left(3)), seat('dan', 4, { isActive: false })]
    const roster = rosterOf(...seats)
    const lists = () => [roster.getActive(), roster.getFormer()]
    const [active, former] = lists()
    // The clones hold new dates and role arrays, so this passes only if records are compared by
    // content.
    roster.loadFromIntroductions(structuredClone(seats))
    expect(roster.getActive()).toBe(active)
    expect(roster.getFormer()).toBe(former)

    expect(roster.setMute('anna', 5)).toBe(true)
    expect(roster.getActive()).not.toBe(active)
    expect(roster.getActive()[0]).toMatchObject({ did: 'anna', mutedUntil: 5 })
    expect(roster.setMute('nobody', 5)).toBe(false)
  })
})
