/*
 * Connects the workbench's HTTP routes to the functions that do the work. The wrappers hand each
 * handler a call with the production and the request's body and parameters; the handler checks
 * these, throws a refusal if they do not fit, and otherwise answers with JSON or a picture. The
 * routes build on each other through what the production keeps: a use names a view that was
 * prepared earlier, and a video start names the latest handoff.
 */
import * as v from 'valibot'
import { DUB_LANGUAGES } from '@/features/promo/workbench/dub-languages'
import { validatePromoAssetSnapshot } from '@/features/promo/workbench/commands/local-confirmation'
import { isObjectRecord } from '@/lib/object-record'
import { Refusal } from '../replies'
import type { Routes } from '../router'
import { findResult, notAdmitted } from './asset-sources'
import { describeBatch, runningBatch, scopeOf, startBatch } from './batches'
import { decoded } from './checked'
import { answerEntry } from './entry'
import { describeCandidates } from './library'
import { answerPicture } from './pictures/pictures'
import { candidatesFor, inProduction, inWorkbench, missing, ROOT, type ProductionCall } from './productions'
import { describeUse, describeUses, startUse } from './uses'
import { startVideo } from './video-start'
import { describeSnapshot, findView, prepareView } from './views'
import { describeWorkspace } from './workspace'

/**
 * Entries that are no records are dropped, and a body without a list counts as an empty one, so
 * neither is refused.
 */
const itemsOf = ({ body }: ProductionCall): Record<string, unknown>[] =>
  Array.isArray(body.items) ? body.items.filter(isObjectRecord) : []

/** A picture of something in the library, in the size that was asked for. */
function answerCandidatePicture(call: ProductionCall): Response {
  const { media_version_ref: reference, rendition } = call.body
  // The reference comes from the client, so it has to be among the candidates for the named
  // requirement before a picture is drawn for it.
  const isOffered = candidatesFor(call, call.body.requirement_id).some(({ media }) =>
    media.some((one) => one.media_version_ref === reference),
  )
  if (!isOffered) throw missing()
  return answerPicture(String(reference), String(rendition))
}

const resultSchema = v.object({ source_result: v.object({ operation_key: v.string(), candidate_key: v.string() }) })

function answerResultPicture({ production, body }: ProductionCall): Response {
  const order = v.safeParse(resultSchema, body)
  // A malformed body and an unknown result both end in the same refusal on the next line.
  const picture = order.success && findResult(production, order.output.source_result)
  if (!picture) throw missing()
  return answerPicture(picture, String(body.rendition))
}

/**
 * The body goes through the app's own validator before a batch is started from it.
 */
function answerBatch(call: ProductionCall): Response {
  const batch = startBatch(call.promos, call.production, decoded(validatePromoAssetSnapshot, call.body))
  return Response.json(describeBatch(call.promos, call.production, batch))
}

const languageSchema = v.picklist(DUB_LANGUAGES)

/**
 * A missing language is refused with 400 just like one that is not in the list.
 */
function languageOf({ body }: ProductionCall) {
  const language = v.safeParse(languageSchema, body.language)
  if (!language.success) throw new Refusal(400, 'validation_error', 'language')
  return language.output
}

function answerVideoStart(call: ProductionCall): Response {
  const { creation, production, body } = call
  // The last handoff is the current one; with none yet, `handoff` is undefined.
  const [handoff] = production.handoffs.slice(-1)
  // Without a handoff, a body whose `handoff` has no `ref` would compare undefined with undefined
  // and pass. That is why the next line tests `handoff` as well.
  const isCurrent = isObjectRecord(body.handoff) && body.handoff.ref === handoff?.ref
  if (!handoff || !isCurrent) throw new Refusal(409, 'promo_workbench_handoff_changed')
  // The language in the reply is the video's own: if a video in one language exists and a request
  // names another, the first is reported. The requested language is still checked each time.
  const { language } = startVideo(creation, production, { handoff, language: languageOf(call) })
  return Response.json({ state: 'queued', handoff, language })
}

function answerStartRequest(call: ProductionCall): Response {
  const { production, body } = call
  // The client sends the scope it saw; if the production's scope has changed since, the request is
  // refused before anything is noted.
  if (body.scope_digest !== scopeOf(production)) throw notAdmitted()
  // The right side runs for the first request alone, so later ones get the first language back and
  // their own is not even checked. The key is derived from the production's id, as there is one
  // such request for each production.
  production.startRequest ??= { operationKey: `start-${production.id}`, language: languageOf(call) }
  const { operationKey, language } = production.startRequest
  return Response.json({ operation_key: operationKey, language, state: 'pending' })
}

/**
 * Serves the read and the recover route alike: recovering reads the view again and starts nothing.
 * A view still being prepared is a normal answer with state `pending`.
 */
function answerView({ promos, production, params }: ProductionCall): Response {
  const view = findView(promos, production, params.viewRef ?? '')
  if (!view) throw missing()
  return Response.json(view)
}

/**
 * Also behind both the read and the recover route. It reports the use as it stands and does not
 * settle it.
 */
function answerUse({ production, params }: ProductionCall): Response {
  const use = production.uses.get(params.operationKey ?? '')
  if (!use) throw missing()
  return Response.json(describeUse(production, use))
}

/**
 * Derived from `ROOT`, so that the rest of the path, with its parameters, stays the same in both.
 */
const CHARACTER_REQUESTS = ROOT.replace('asset-workbench', 'character-assets/requests')

/**
 * The router matches the whole path and lets a `:name` stand for exactly one segment, so `/uses`
 * and `/uses/:operationKey` do not compete and their order does not matter.
 */
export const workbenchRoutes: Routes = {
  // Nobody is asked about a single look here: people are chosen from the library.
  [`GET ${CHARACTER_REQUESTS}`]: inWorkbench(() => Response.json({ items: [] })),

  [`GET ${ROOT}`]: inWorkbench(({ promos, production }) => Response.json(describeWorkspace(promos, production))),
  [`GET ${ROOT}/entry`]: inWorkbench(answerEntry),

  [`POST ${ROOT}/candidates/query`]: inWorkbench((call) =>
    Response.json(
      describeCandidates(
        candidatesFor(call, call.body.requirement_id),
        call.body.cursor,
        Number(call.body.limit ?? 20),
      ),
    ),
  ),
  [`POST ${ROOT}/candidates/preview`]: inWorkbench(answerCandidatePicture),
  [`POST ${ROOT}/results/preview`]: inWorkbench(answerResultPicture),
  [`GET ${ROOT}/results/:operationKey/candidates/:setRef/:candidateKey/media/:media`]: inWorkbench(
    ({ production, params, url }) => {
      const { operationKey = '', candidateKey = '' } = params
      // The operation and candidate keys alone pick the picture; the other two parameters of the
      // path are not consulted.
      const picture = findResult(production, { operation_key: operationKey, candidate_key: candidateKey })
      if (!picture) throw missing()
      return answerPicture(picture, url.searchParams.get('rendition') ?? 'thumbnail')
    },
  ),

  [`POST ${ROOT}/preparation-snapshots/query`]: inWorkbench((call) =>
    Response.json(describeSnapshot(call.promos, call.production, itemsOf(call))),
  ),
  [`POST ${ROOT}/preparation-snapshots/prepare`]: inWorkbench((call) => {
    const items = itemsOf(call)
    // All items are prepared before the snapshot is described, so that it finds each of them. If
    // one is refused, the request fails, but the items before it stay prepared.
    for (const item of items) prepareView(call.promos, call.production, item)
    return Response.json(describeSnapshot(call.promos, call.production, items))
  }),
  [`POST ${ROOT}/use-views`]: inWorkbench(({ promos, production, body }) =>
    Response.json(prepareView(promos, production, body)),
  ),
  [`GET ${ROOT}/use-views/:viewRef`]: inWorkbench(answerView),
  [`POST ${ROOT}/use-views/:viewRef/recover`]: inWorkbench(answerView),
  [`GET ${ROOT}/use-views/:viewRef/media/:role`]: inWorkbench(({ production, params, url }) => {
    // The empty record lets an unknown view fall through to the same refusal as an unknown role.
    const { asset } = production.views.get(params.viewRef ?? '') ?? {}
    const medium = asset?.media.find(({ role }) => role === params.role)
    if (!medium) throw missing()
    return answerPicture(medium.media_version_ref, url.searchParams.get('rendition'))
  }),

  [`POST ${ROOT}/uses`]: inWorkbench(({ promos, production, body }) => {
    const use = startUse(promos, production, String(body.operation_key), String(body.view_ref))
    return Response.json(describeUse(production, use))
  }),
  // It is asked for before it is known what the story needs.
  [`GET ${ROOT}/uses`]: inProduction(({ production }) => Response.json({ items: describeUses(production) })),
  [`GET ${ROOT}/uses/:operationKey`]: inWorkbench(answerUse),
  [`POST ${ROOT}/uses/:operationKey/recover`]: inWorkbench(answerUse),

  [`POST ${ROOT}/asset-confirmation-snapshots`]: inWorkbench(answerBatch),
  [`GET ${ROOT}/asset-confirmation-snapshots/current`]: inWorkbench(({ production }) =>
    Response.json({ snapshot: runningBatch(production)?.command ?? null }),
  ),
  [`GET ${ROOT}/asset-confirmation-snapshots/:operationKey/handoff`]: inWorkbench(({ production, params }) => {
    const batch = production.batches.get(params.operationKey ?? '')
    if (!batch) throw missing()
    // Lets a client ask again until the batch has an outcome, whatever that outcome is.
    return Response.json({ settled: batch.outcome !== undefined })
  }),

  [`POST ${ROOT}/video-start`]: inWorkbench(answerVideoStart),
  [`POST ${ROOT}/video-start/after-assets`]: inWorkbench(answerStartRequest),
}
