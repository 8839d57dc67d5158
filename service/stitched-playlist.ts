/*
 * Writes an HLS playlist for the premiere film of the first drama: the head file once, then an
 * entry for each piece in order.
 */
import { dramas } from './catalogue/dramas'
import { premiereFilmOf } from './catalogue/videos'
import { piecesOf } from './films/cut'
import { PIECE_SECONDS } from './films/films'
import { ADDRESS_MS, signMediaAddress } from './media-addresses'

/** Several episodes as one list, as a premiere shows them. */
export function writeStitchedPlaylist(nowMs: number): string {
  const [film] = dramas.map(premiereFilmOf)
  // Each address is signed by itself and ends ADDRESS_MS after nowMs, so a playlist kept longer
  // than that stops playing.
  const addressOf = (file: string): string =>
    signMediaAddress(`/videos/${film?.mediaId}/540p/${file}`, nowMs + ADDRESS_MS)
  return [
    '#EXTM3U',
    '#EXT-X-VERSION:7',
    `#EXT-X-TARGETDURATION:${PIECE_SECONDS}`,
    '#EXT-X-PLAYLIST-TYPE:VOD',
    '#EXT-X-INDEPENDENT-SEGMENTS',
    `#EXT-X-MAP:URI="${addressOf('head.mp4')}"`,
    ...piecesOf(film?.shots ?? []).flatMap((_, index) => [`#EXTINF:${PIECE_SECONDS},`, addressOf(`${index}.m4s`)]),
    '#EXT-X-ENDLIST',
  ].join('\n')
}
