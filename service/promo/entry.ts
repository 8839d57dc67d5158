/*
 * Builds the answer with which the wizard opens a production, in one of two shapes. The short one
 * resumes a video and carries a few parts of the workspace; the full one holds the whole workspace
 * and possibly a first page to show. Both share the scope revision and the uses, and
 * schema_version tells them apart.
 */
import { runningBatch, scopeOf } from './batches'
import { describeCandidates } from './library'
import { describePersonEntry, describePersons } from './persons/person-routes'
import { candidatesFor, type ProductionCall } from './productions'
import { describeUses } from './uses'
import { describeWorkspace } from './workspace'

/** Everything that the wizard needs to open a production, or only its video when that can go on at once. */
export function answerEntry(call: ProductionCall): Response {
  const { promos, production, url } = call
  const workspace = describeWorkspace(promos, production)
  const common = { scope_revision: scopeOf(production), uses: { items: describeUses(production) } }
  const { coverage, capabilities, video_generation, generation_progress, video_start } = workspace
  const canGoOn = production.video !== undefined || capabilities.automatic_asset_handoff === true
  // Asking for view=resume is not enough: the handoff must be covered, a video must exist or be
  // able to start by itself, and no batch may be running. Otherwise the client gets the full
  // entry, not an error.
  if (url.searchParams.get('view') === 'resume' && coverage.handoff && canGoOn && !runningBatch(production)) {
    const resume = { coverage, capabilities, video_generation, generation_progress, video_start }
    return Response.json({ ...common, schema_version: 'promo-workbench-resume.v1', resume })
  }
  const requirement_id = url.searchParams.get('requirement_id')
  const page = requirement_id && describeCandidates(candidatesFor(call, requirement_id), null, 4)
  const isOfPersons = url.searchParams.get('display') === 'person'
  const persons = isOfPersons && describePersons(call, null, 4)
  const candidates = page ? { kind: 'candidates', requirement_id, page } : undefined
  // Persons win when both displays are asked for. With neither, display is undefined and JSON
  // leaves it out.
  const display = persons ? { kind: 'person', persons, person_entry: describePersonEntry(call) } : candidates
  return Response.json({ ...common, schema_version: 'promo-workbench-entry.v2', workspace, display })
}
