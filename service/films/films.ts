import { readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { boxesIn } from './boxes'

/** Drawn by `dev/artwork/videos`. */
export type PortraitFilm = 'rain' | 'train' | 'lanterns' | 'snow' | 'stage' | 'kitchen' | 'sea' | 'forest' | 'metro'
export type WideFilm = 'lake' | 'lighthouse'
export type FilmName = PortraitFilm | WideFilm

export const isWide = (name: FilmName): name is WideFilm => name === 'lake' || name === 'lighthouse'

export const QUALITIES = ['360p', '540p', '720p'] as const
export type Quality = (typeof QUALITIES)[number]

export const PIECE_SECONDS = 2

/** A film is coded in pieces that begin with a whole picture, so that each can follow any other of the same size. */
export interface Film {
  head: Uint8Array
  pieces: Uint8Array[]
}

const readHere = (path: string): Uint8Array => readFileSync(join(dirname(fileURLToPath(import.meta.url)), path))
const known = new Map<string, Film>()

export function readFilm(name: FilmName, quality: Quality): Film {
  const file = `${name}-${quality}.mp4`
  const film = known.get(file) ?? cutFile(readHere(`files/${file}`))
  known.set(file, film)
  return film
}

function cutFile(bytes: Uint8Array): Film {
  const boxes = [...boxesIn(new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength))]
  const starts = boxes.filter(({ type }) => type === 'moof').map(({ start }) => start)
  const ends = boxes.filter(({ type }) => type === 'mdat').map(({ end }) => end)
  return {
    head: bytes.subarray(0, starts[0]),
    pieces: starts.map((start, index) => bytes.subarray(start, ends[index])),
  }
}

/** Pictures of the films: `rain-1` and `rain-2` open their halves, `rain-cover-1` and `rain-cover-2` are the best ones. */
export function readStill(name: string): Uint8Array<ArrayBuffer> | undefined {
  if (!/^[a-z]+(-cover)?-[12]$/.test(name)) return undefined
  try {
    return new Uint8Array(readHere(`stills/${name}.jpg`))
  } catch {
    return undefined
  }
}
