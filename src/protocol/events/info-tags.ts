import type { InfoBlock } from '../types'

const TAG_FIELDS = ['title', 'artist', 'album', 'track', 'year', 'genre', 'lyrics'] as const

export type TagField = (typeof TAG_FIELDS)[number]
export type InfoTags = Partial<Record<TagField, string>>

/**
 * Each format's keys for `TAG_FIELDS`, in the same order. Formats listed later override earlier
 * ones.
 */
const KEYS_BY_FORMAT = {
  id3v1: 'title, artist, album, track, year, genre',
  aiff: 'NAME, AUTH, , , , , ANNO',
  riff: 'INAM, IART, IPRD, IPRT ITRK, ICRD, IGNR',
  matroska: 'TITLE, ARTIST, ALBUM, PART_NUMBER, DATE DATE_RELEASED, GENRE, LYRICS',
  vorbis: 'TITLE, ARTIST ALBUMARTIST, ALBUM, TRACKNUMBER, DATE YEAR, GENRE, LYRICS',
  mp4: '©nam, ©ART aART, ©alb, trkn, ©day, ©gen, ©lyr',
  id3: 'TIT2, TPE1 TPE2, TALB, TRCK, TYER TDRC, TCON, USLT',
  user: 'title, artist, album, track, year, genre, lyrics',
}

type FieldMap = ReadonlyMap<string, TagField>

const FORMATS: ReadonlyMap<string, FieldMap> = new Map(
  Object.entries(KEYS_BY_FORMAT).map(([format, columns]) => [format, fieldMap(columns)]),
)

function fieldMap(columns: string): FieldMap {
  const keys = columns.split(', ')
  return new Map(
    TAG_FIELDS.flatMap((field, column) =>
      (keys[column]?.split(' ') ?? []).filter(Boolean).map((key) => [key, field] as const),
    ),
  )
}

const RANKS = [...FORMATS.keys()]

export const tagFieldMapOf = (format: string): FieldMap | undefined => FORMATS.get(format)

/** Returns a format's priority: higher ranks override lower ones. Unknown formats return -1. */
export const tagSourceRank = (format: string): number => RANKS.indexOf(format)

/** Merges the tags of all formats in a file into one flat record. */
export function infoTagsOf(info: readonly InfoBlock[] | null | undefined): InfoTags {
  const tags: InfoTags = {}
  const blocks = [...(info ?? [])].sort((a, b) => tagSourceRank(a.t) - tagSourceRank(b.t))
  for (const { t, v } of blocks) {
    const fields = tagFieldMapOf(t)
    if (!fields) continue
    for (const [key, value] of Object.entries(v)) {
      const field = fields.get(key)
      if (!field) continue
      const numbered = t === 'id3v1' && field === 'genre' && typeof value === 'number'
      const text = String((numbered ? ID3V1_GENRES[value] : value) ?? '').trim()
      if (text) tags[field] = text
    }
  }
  return tags
}

/** Genre names, indexed by ID3v1 genre number. */
export const ID3V1_GENRES: readonly string[] = [
  'Blues, Classic Rock, Country, Dance, Disco, Funk, Grunge, Hip-Hop',
  'Jazz, Metal, New Age, Oldies, Other, Pop, R&B, Rap',
  'Reggae, Rock, Techno, Industrial, Alternative, Ska, Death Metal, Pranks',
  'Soundtrack, Euro-Techno, Ambient, Trip-Hop, Vocal, Jazz+Funk, Fusion, Trance',
  'Classical, Instrumental, Acid, House, Game, Sound Clip, Gospel, Noise',
  'Alt. Rock, Bass, Soul, Punk, Space, Meditative, Instrumental Pop',
  'Instrumental Rock, Ethnic, Gothic, Darkwave, Techno-Industrial, Electronic',
  'Pop-Folk, Eurodance, Dream, Southern Rock, Comedy, Cult, Gangsta Rap, Top 40',
  'Christian Rap, Pop/Funk, Jungle, Native American, Cabaret, New Wave',
  'Psychedelic, Rave, Showtunes, Trailer, Lo-Fi, Tribal, Acid Punk, Acid Jazz',
  'Polka, Retro, Musical, Rock & Roll, Hard Rock',
].flatMap((row) => row.split(', '))
