/*
 * Puts together the one record from which the app draws a production's workbench. It combines the
 * needs of the cast, the bindings made so far, the latest handoff, the running batch and the
 * video. It settles no uses itself: a use that is due shows up among the bindings once
 * `settleUses` has run.
 */
import type { PromoCoverageItem, PromoWorkspace } from '@/features/promo/workbench/records/promo-workspace'
import { runningBatch, scopeOf } from './batches'
import { needsOf } from './casting'
import { describeFilming } from './film-road'
import { describeGeneration } from './generations'
import { now, type Production, type PromoWorld } from './promo-world'

/** All that a production needs, what it has of it, and how its video is getting on. */
export function describeWorkspace(promos: PromoWorld, production: Production): PromoWorkspace {
  // Read once, so that filming and all generations are described for the same moment.
  const atMs = now(promos)
  // A start request is shown just until there is a video; from then on `video_start` takes its
  // place.
  const { bindings, handoffs, video, startRequest } = production
  // The definition is left out here; a view carries it in its subject.
  const needs = needsOf(production.cast).map(({ definition: _definition, ...need }) => need)
  // The default applies when there are no handoffs, so the record says null and not undefined.
  const [handoff = null] = handoffs.slice(-1)
  const batch = runningBatch(production)
  // Drives two fields below: without it the video is `not_started` and has no progress.
  const filming = describeFilming(production, atMs)
  return {
    requirements: needs,
    coverage: {
      state: handoff ? 'ready' : 'incomplete',
      handoff_revision: handoffs.length,
      handoff,
      items: needs.map(({ requirement_id, required }): PromoCoverageItem => {
        // A requirement bound at revision 2 is `registered_bindable` with 2; one without a binding
        // is `awaiting_selection` with 0.
        const revision = bindings.get(requirement_id)?.revision
        const state = revision ? 'registered_bindable' : 'awaiting_selection'
        return { requirement_id, state, required, binding_revision: revision ?? 0 }
      }),
    },
    operations: production.generations.map((one) => describeGeneration(production, one, atMs)),
    selected_assets: [...bindings].map(([requirement_id, { revision, libraryVersion, media }]) => ({
      requirement_id,
      binding_revision: revision,
      library_version: libraryVersion,
      media,
    })),
    // It changes with the library alone: each change has all lists read anew.
    catalog_revision: String(promos.libraryChanges),
    character_requests: [],
    handoff_input: null,
    handoff_recovery: null,
    asset_confirmation_scope: scopeOf(production),
    asset_confirmation_pending: batch?.command.operation_key,
    asset_confirmation_background_pending: batch && promos.hasBackgroundBatches ? true : undefined,
    video_prompts: undefined,
    video_generation: { state: filming ? 'started' : 'not_started' },
    generation_progress: filming,
    video_start: video && { state: 'queued', handoff: video.handoff, language: video.language },
    video_start_request:
      startRequest && !video
        ? {
            operation_key: startRequest.operationKey,
            language: startRequest.language,
            state: handoff ? 'blocked' : 'pending',
          }
        : undefined,
    capabilities: production.capabilities,
  }
}
