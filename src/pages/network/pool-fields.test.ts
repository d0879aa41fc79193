/*
 * Checks the slug derived from a pool's name and the message keys of the field rules.
 */
import { expect, it } from 'vitest'
import { FIELD_RULES } from './pool-fields'
import { slugFromName } from './slug-from-name'

// The last name reaches the length limit around its space, and no hyphen may remain at the end.
it.each([
  ['Моя работа', 'moya-rabota'],
  [' Объём  щуки! ', 'obyom-schuki'],
  ['🎉', ''],
  [`${'a'.repeat(31)} b`, 'a'.repeat(31)],
])('derives from the pool name "%s" the slug "%s"', (name, slug) => {
  expect(slugFromName(name)).toBe(slug)
})

// A lone "-" and "work-" get different keys because the rule looks at the length.
it.each([
  ['slug', 'a', undefined],
  ['slug', '-', 'pool.add.slug_format_strict'],
  ['slug', 'work-', 'pool.add.slug_format'],
  ['serverUrl', 'wss://relay.example/ws', undefined],
  ['serverUrl', 'relay.example', 'pool.add.url_invalid'],
  ['serverUrl', 'https://relay.example', 'pool.add.url_format'],
  ['key', ' ', 'pool.add.key_required'],
] as const)('validates the pool field %s with "%s" as %s', (field, text, problem) => {
  expect(FIELD_RULES[field](text)).toBe(problem)
})
