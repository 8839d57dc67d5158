/*
 * Answers the requests around the red carpet: what is possible, starting, following and cancelling
 * a job, and the pictures themselves. A start goes through key, consent, ticket and photo before
 * the job is made, and any of these can end it with a refusal. Afterwards clients ask again for
 * the job, whose state is worked out anew for each answer. The pictures are drawn on request from
 * the photo kept in the job.
 */
import { SAMPLE_TICKET } from '@/features/dev-tools/premiere-lab/sample-evening'
import {
  CONSENT_VERSION,
  MAX_PHOTO_BYTES,
  type redCarpetCapabilitySchema,
} from '@/features/launch/red-carpet/red-carpet-records'
import { readPictureHead } from '@/lib/picture-head'
import type { Person } from '../../people'
import { Refusal, success, type Reply } from '../../replies'
import { signedIn, type Call, type Routes } from '../../router'
import { findEvening } from '../evening'
import { ticketOf } from '../tickets'
import { drawSouvenir } from './draw-souvenir'
import { cancelJob, describeJob, isInWork, photoJobsOf, startJob, type PhotoJob, type Shot } from './photo-jobs'

const J = '/api/v1/premiere/red-carpet'
/** Photos can be tried without a ticket here. */
const diagnosticsAllowed = true

/**
 * What handlers inside signedIn receive: a call whose account is known.
 */
type OwnCall = Call & { account: Person }

const answerJob = (job: PhotoJob): Response => success(describeJob(job, Date.now()))

/**
 * Lookups by account start from this list, so somebody else's job is answered just like one that
 * doesn't exist.
 */
const ownJobs = ({ world, account }: OwnCall): PhotoJob[] =>
  photoJobsOf(world).filter(({ ownerId }) => ownerId === account.userId)

/**
 * The name serves twice, as the parameter in the path and as the field of the job to compare it
 * with.
 */
function requireJob(call: OwnCall, name: 'jobId' | 'requestKey'): PhotoJob {
  const job = ownJobs(call).find((one) => one[name] === decodeURIComponent(call.params[name] ?? ''))
  if (!job) throw new Refusal(404, 'red_carpet_job_not_found')
  return job
}

function checkTicket({ world, account }: OwnCall, premiereId: string, ticketId: string): void {
  // The lab's ticket belongs to no premiere.
  const hasNone = (!premiereId && !ticketId) || ticketId === SAMPLE_TICKET.ticketId
  // Passes a call with neither premiere nor ticket, and also the lab's ticket whatever premiere is
  // sent along with it.
  if (hasNone && diagnosticsAllowed) return
  // Reached with only one of the two given, or with none once diagnostics are off.
  if (!premiereId || !ticketId) throw new Refusal(403, 'red_carpet_context_required')
  const evening = findEvening(world, premiereId)
  const ticket = evening && ticketOf(evening, account)
  // An unknown premiere or an account without a ticket leaves undefined here, which never equals
  // the ticket asked for, so all these cases get the same refusal.
  if (ticket?.ticketId !== ticketId) throw new Refusal(403, 'red_carpet_context_forbidden')
}

async function readPhoto(image: FormDataEntryValue | null): Promise<string> {
  if (!(image instanceof Blob)) throw new Refusal(422, 'red_carpet_invalid_image')
  // Checked before the bytes are copied into memory.
  if (image.size > MAX_PHOTO_BYTES) throw new Refusal(413, 'red_carpet_image_too_large')
  const bytes = new Uint8Array(await image.arrayBuffer())
  // The format is read from the bytes themselves, not from the type that the upload claims.
  const { format } = readPictureHead(bytes)
  if (format === 'other') throw new Refusal(422, 'red_carpet_invalid_image')
  // The photo has to travel inside the SVG, because browsers load no outside files for an SVG
  // shown as an image.
  return `data:image/${format};base64,${Buffer.from(bytes).toString('base64')}`
}

/** One photo of a viewer becomes a look and three souvenirs, in a quarter of a minute. */
export const redCarpetRoutes: Routes = {
  [`GET ${J}/capability`]: signedIn(() =>
    success<Reply<typeof redCarpetCapabilitySchema>>({
      enabled: true,
      payer: 'platform',
      consentVersion: CONSENT_VERSION,
      diagnosticsAllowed,
      maxInputBytes: MAX_PHOTO_BYTES,
    }),
  ),

  [`POST ${J}/jobs`]: signedIn(async (call) => {
    // A body that can't be read as a form becomes an empty one and then fails at the request key
    // with 400.
    const form = await call.request.formData().catch(() => new FormData())
    const field = (name: string): string => {
      const value = form.get(name)
      // A missing field and a file sent in place of text both count as empty.
      return typeof value === 'string' ? value : ''
    }
    const requestKey = field('requestKey')
    // These signs need no escaping in a path, so the key can be used as it is in the by-request
    // address.
    if (!/^[\w-]{8,128}$/.test(requestKey)) throw new Refusal(400, 'validation_error')
    if (field('consentVersion') !== CONSENT_VERSION) throw new Refusal(403, 'red_carpet_consent_required')
    checkTicket(call, field('premiereId'), field('ticketId'))
    const photo = await readPhoto(form.get('image'))
    // A known key still has to pass the checks above, but its job keeps the photo of the first
    // request.
    return answerJob(startJob(call.world, { ownerId: call.account.userId, requestKey, photo }))
  }),

  /** Only one that is still in work. */
  [`GET ${J}/jobs/current`]: signedIn((call) => {
    // One time for both steps, or a job found running could be described as finished a moment
    // later.
    const nowMs = Date.now()
    const job = ownJobs(call).find((one) => isInWork(one, nowMs))
    return success(job ? describeJob(job, nowMs) : null)
  }),
  [`GET ${J}/jobs/by-request/:requestKey`]: signedIn((call) => answerJob(requireJob(call, 'requestKey'))),
  [`GET ${J}/jobs/:jobId`]: signedIn((call) => answerJob(requireJob(call, 'jobId'))),
  [`POST ${J}/jobs/:jobId/cancel`]: signedIn((call) => {
    const job = requireJob(call, 'jobId')
    cancelJob(job, Date.now())
    // Shows "cancelled" at once, except for a job in its last stage, which still reads "running".
    return answerJob(job)
  }),

  'GET /media/red-carpet/:jobId/:shot.svg': ({ world, params }) => {
    const job = photoJobsOf(world).find(({ jobId }) => jobId === params.jobId)
    const { look, outputs } = job ? describeJob(job, Date.now()) : { look: null, outputs: [] }
    // Only pictures that are ready have an id to match. This also proves that the shot from the
    // path is one of the four known names, on which the cast below relies.
    const isMade = [look, ...outputs].some((picture) => picture?.mediaId === `${params.jobId}-${params.shot}`)
    if (!job || !isMade) throw new Refusal(404, 'not_found')
    const headers = { 'Access-Control-Allow-Origin': '*', 'Content-Type': 'image/svg+xml' }
    return new Response(drawSouvenir(job.photo, params.shot as Shot), { headers })
  },
}
