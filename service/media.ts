/*
 * Answers the media of the app: portraits, stills, speech, and videos as whole files, playlists
 * and pieces. A handler finds or makes the bytes and passes them to `answerFile`, which turns
 * nothing into a 404. Routes under `/media/videos` also go through `withVideo`, which checks the
 * address, finds the video and its quality, and cuts the answer to the range asked for. Playlists
 * sign the addresses of their pieces, which come back through the same check.
 */
import { cutRange } from '../dev/media-range'
import { everybody } from './audience'
import { strangers } from './people'
import { neighbourhood } from './social/neighbourhood'
import { dramas } from './catalogue/dramas'
import { findVideo, premiereFilmOf, type Video } from './catalogue/videos'
import { cutPiece, joinPieces, piecesOf, readHead } from './films/cut'
import { QUALITIES, readStill, type Quality } from './films/films'
import { writePlaylist } from './films/playlist'
import { ADDRESS_MS, checkAddress, signedQuery, signMediaAddress } from './media-addresses'
import { readSpeech } from './novels/speech/speech'
import { drawPortrait } from './portraits'
import { Refusal } from './replies'
import type { Call, Handler, Routes } from './router'

const PLAYLIST = 'application/vnd.apple.mpegurl'

const answerFile = (body: BodyInit | undefined, type: string): Response => {
  // Callers pass on what a lookup gave them, even if it found nothing, and leave the refusal to
  // this line.
  if (!body) throw new Refusal(404, 'not_found')
  return new Response(body, { headers: { 'Access-Control-Allow-Origin': '*', 'Content-Type': type } })
}

/** Wraps what answers for a video: its address must be signed, and parts of the file can be asked for. */
const withVideo =
  (answer: (video: Video, quality: Quality, call: Call) => Response): Handler =>
  (call) => {
    // Comes before the lookup, so an address that is invalid or has expired gets 403 whether or
    // not the video exists.
    checkAddress(call.url)
    const video = findVideo(call.params.mediaId ?? '')
    const quality = QUALITIES.find((known) => known === call.params.quality)
    if (!video || !quality) throw new Refusal(404, 'not_found')
    const file = answer(video, quality, call)
    // Nothing is kept, so that a fault also reaches the next request.
    file.headers.set('Cache-Control', 'no-store')
    // Last, because it works on the finished answer, with its headers already set.
    return cutRange(file, call.request.headers.get('Range'))
  }

/** The pieces end when the list does. */
function writeOwnPlaylist({ mediaId, shots }: Video, quality: Quality, { url }: Call): string {
  // The playlist's own end, which `withVideo` has checked already, is handed on to the pieces. The
  // written address is relative to the playlist, but the signature is made over the full path,
  // since `checkAddress` sees that one when a piece is asked for.
  const untilMs = Number(url.searchParams.get('until'))
  return writePlaylist(
    { pieces: piecesOf(shots).length },
    (file) => `${quality}/${file}${signedQuery(`/media/videos/${mediaId}/${quality}/${file}`, untilMs)}`,
  )
}

/** Several episodes as one list, as a premiere shows them. */
function writeStitchedPlaylist(): string {
  // Takes the film of the first drama. This list has an address without a signature, so there is
  // no end to hand on: each request gives the pieces a new one, `ADDRESS_MS` from now.
  const [film] = dramas.map(premiereFilmOf)
  const untilMs = Date.now() + ADDRESS_MS
  return writePlaylist({ pieces: piecesOf(film?.shots ?? []).length }, (file) =>
    signMediaAddress(`/videos/${film?.mediaId}/540p/${file}`, untilMs),
  )
}

export const mediaRoutes: Routes = {
  'GET /media/portraits/:name.svg': ({ params }) => {
    // The three groups are searched in this order, and the first person with that sign-in name
    // counts. Somebody without a `look` gets a 404, as an unknown name does.
    const person = [...everybody, ...neighbourhood, ...strangers].find(({ signInName }) => signInName === params.name)
    return answerFile(person?.look ? drawPortrait(person.look) : undefined, 'image/svg+xml')
  },
  'GET /media/stills/:name.jpg': ({ params }) => answerFile(readStill(params.name ?? ''), 'image/jpeg'),

  'GET /media/speech/:file.m4a': ({ url, params }) => {
    checkAddress(url)
    return answerFile(readSpeech(params.file ?? ''), 'audio/mp4')
  },

  'GET /media/stitched.m3u8': () => answerFile(writeStitchedPlaylist(), PLAYLIST),

  'GET /media/videos/:mediaId/:quality.mp4': withVideo(({ shots }, quality) =>
    answerFile(joinPieces(shots, quality), 'video/mp4'),
  ),
  // For the player probe, whose addresses are settings and can't be signed.
  'GET /media/clips/:mediaId.mp4': ({ params, request }) => {
    // Skips `withVideo` and its check of the address, so it has to look up the video and cut the
    // range itself. The quality is fixed at `540p`.
    const video = findVideo(params.mediaId ?? '')
    return cutRange(answerFile(video && joinPieces(video.shots, '540p'), 'video/mp4'), request.headers.get('Range'))
  },
  'GET /media/videos/:mediaId/:quality.m3u8': withVideo((video, quality, call) =>
    answerFile(writeOwnPlaylist(video, quality, call), PLAYLIST),
  ),
  'GET /media/videos/:mediaId/:quality/head.mp4': withVideo(({ shots }, quality) =>
    answerFile(readHead(shots, quality), 'video/mp4'),
  ),
  'GET /media/videos/:mediaId/:quality/:piece.m4s': withVideo(({ shots }, quality, { params }) =>
    answerFile(cutPiece(shots, quality, Number(params.piece)), 'video/mp4'),
  ),

  'GET /api/v1/media/opening-frames/:mediaId/:generation': ({ url, params }) => {
    // The generation isn't read below, but it is part of the path and therefore of the signature:
    // an address signed for one generation doesn't open another.
    checkAddress(url)
    return answerFile(readStill(findVideo(params.mediaId ?? '')?.shots[0] ?? ''), 'image/jpeg')
  },
}
