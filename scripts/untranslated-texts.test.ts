/*
 * Passes files of a single snippet to `untranslatedTexts` and compares the whole list that it
 * returns. The first table expects exactly one text from each snippet, the second expects none.
 */
import { expect, test } from 'vitest'
import { untranslatedTexts } from './untranslated-texts.mjs'

/**
 * All three wrappers put the snippet on the second line, so one expected line number fits
 * templates, setup scripts and modules.
 */
const inTemplate = (markup: string) => ['a.vue', `<template>\n${markup}</template>`] as const
const inSetup = (code: string) => ['a.vue', `<script setup>\n${code}</script>`] as const
const inModule = (code: string) => ['a.ts', `\n${code}`] as const

test.each([
  ['Готово', inTemplate('<p>Готово {{ count }}</p>')],
  ['close', inTemplate('<button aria-label="close" />')],
  ['New list', inTemplate(`<AppDialog :title="isNew ? 'New list' : t('lists.edit')" />`)],
  ['Anonymous', inTemplate(`<p>{{ name || 'Anonymous' }}</p>`)],
  ['Not saved', inSetup(`showOutcome('danger', 'Not saved')`)],
  ['— файл здесь', inModule('showToast({ message: `${name} — файл здесь`, color: "success" })')],
  ['Delete', inModule(`confirmDialog.present({ buttons: [{ text: 'Delete', role: 'confirm' }] })`)],
  ['Incoming call', inModule(`new Notification('Incoming call', { tag: 'kiv' })`)],
])('finds the text "%s"', (text, [path, source]) => {
  // Comparing the whole list also shows that 'danger', 'success' and 'kiv' are left out. A plain
  // attribute such as "close" needs only letters, while a string in code must also have a capital,
  // a space or a character outside ASCII.
  expect(untranslatedTexts(path, source)).toEqual([{ line: 2, text }])
})

test.each([
  [
    'translated texts and names',
    inTemplate(`<p>{{ t('a.b', { name: 'Old name' }) }} · KIV Chat</p>`),
  ],
  ['compared codes', inTemplate(`<IonIcon :label="kind === 'Not A Text' ? t('a.b') : ''" />`)],
  ['other options', inModule(`showToast({ message: t('a.b'), cssClass: 'Some class' })`)],
  ['log lines and errors', inModule(`console.warn('Not saved'); throw new Error('Not saved')`)],
])('accepts %s', (_, [path, source]) => {
  // 'Not A Text' and 'Some class' read as words, so only their place keeps them out: a condition
  // and an option that holds no text.
  expect(untranslatedTexts(path, source)).toEqual([])
})
