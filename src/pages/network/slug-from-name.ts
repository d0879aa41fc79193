/*
 * Derives a slug in ordered steps: hyphens are trimmed again after the cut, which can expose one
 * at the end.
 */
import { SLUG_MAX_LENGTH } from '@/views/chat/create/slug'

/**
 * Letters pair with `LATIN` by position; its empty entries drop ъ and ь.
 */
const CYRILLIC = 'абвгдеёжзийклмнопрстуфхцчшщъыьэюя'
const LATIN = 'a,b,v,g,d,e,yo,zh,z,i,y,k,l,m,n,o,p,r,s,t,u,f,kh,ts,ch,sh,sch,,y,,e,yu,ya'.split(',')

/** Derives a pool's slug from its name, transliterating Russian letters. */
export const slugFromName = (name: string): string =>
  name
    .toLowerCase()
    .replace(/[а-яё]/g, (letter) => LATIN[CYRILLIC.indexOf(letter)] ?? '')
    .replaceAll(' ', '-')
    .replace(/[^a-z0-9-]/g, '')
    .replace(/-+/g, '-')
    .replace(/^-/, '')
    .slice(0, SLUG_MAX_LENGTH)
    .replace(/-$/, '')
