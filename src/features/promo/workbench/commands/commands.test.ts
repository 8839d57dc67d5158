/*
 * Feeds commands and confirmations to their validators and checks which pass unchanged and which
 * fail with the shared data error. A few valid records are defined first, and most cases change
 * one field of them, so a refusal points at a single rule. The intents come first, then the
 * confirmations kept on the phone, and last the snapshot that sends choices together.
 */
import { expect, it } from 'vitest'
import { digest, medium, version } from '../records/test-records'
import { DATA_ERROR_MESSAGE } from '../workbench-error'
import { validatePromoWorkbenchIntent } from './intent'
import {
  localConfirmationKey,
  validatePromoAssetSnapshot,
  validatePromoGeneratedChoice,
  validatePromoLocalConfirmation,
} from './local-confirmation'

/**
 * Its operation key 'earlier' is the one a generate command has to repeat as parent_operation_key.
 */
const result = { operation_key: 'earlier', candidate_set_ref: 'set', candidate_key: 'first' }
const own = { operation_key: 'op', requirement_id: 'umbrella' }
const generate = { ...own, description: '一把旧伞' }
const view = { ...own, expected_binding_revision: 0 }
/**
 * These two belong together: prepare-view takes both or neither, and both need a library version.
 */
const check = { asset_version: version('asset'), check: version('check') }

function attempt(check: () => unknown): unknown {
  try {
    return check()
  } catch (error) {
    // Leaves just the message, so that a refused command can be compared with the data error text
    // while an accepted one comes back as the object itself.
    return String(error).replace(/^.*: /, '')
  }
}

// The third value says whether the command is accepted. The generate cases cover use on success,
// which needs revision 0 and no library version, and the link between a source result and its
// parent operation. The save and prepare-view cases cover the count of sources, and the rest cover
// unknown fields, repeated operations, a negative revision and an unknown action.
it.each<[string, object, boolean]>([
  ['generate', generate, true],
  ['generate', { ...generate, use_on_success: true, expected_binding_revision: 0 }, true],
  ['generate', { ...generate, use_on_success: true, expected_binding_revision: 1 }, false],
  ['generate', { ...generate, use_on_success: true }, false],
  [
    'generate',
    { ...generate, use_on_success: true, expected_binding_revision: 0, library_version: version('lib') },
    false,
  ],
  ['generate', { ...generate, use_on_success: null }, false],
  ['generate', { ...generate, description: '  ' }, false],
  ['generate', { ...generate, view_ref: 'view' }, false],
  ['generate', { ...generate, source_result: result, parent_operation_key: 'earlier' }, true],
  ['generate', { ...generate, source_result: result }, false],
  ['generate', { ...generate, source_upload: 'photo', library_version: version('lib') }, false],
  ['save', own, false],
  ['save', { ...own, source_result: result }, true],
  ['save', { ...own, source_result: result, identity_description: '伞' }, false],
  ['prepare-view', { ...view, library_version: version('lib') }, true],
  ['prepare-view', { ...view, library_version: version('lib'), ...check }, true],
  ['prepare-view', { ...view, library_version: version('lib'), asset_version: version('asset') }, false],
  ['prepare-view', { ...view, source_result: result, ...check }, false],
  ['prepare-view', view, false],
  ['use', { operation_key: 'op', view_ref: 'view' }, true],
  ['use', { operation_key: 'op', view_ref: 'view', requirement_id: 'umbrella' }, false],
  ['handoff', { operation_key: 'op', expected_handoff_revision: 1, selection_operations: ['a', 'b'] }, true],
  ['handoff', { operation_key: 'op', expected_handoff_revision: 1, selection_operations: ['a', 'a'] }, false],
  ['resume', { operation_key: 'op', resume_key: 'run', expected_run_revision: -1 }, false],
  ['delete', own, false],
])('checks what is wanted before it is written down: %s %o', (action, command, isAllowed) => {
  const checked = attempt(() => validatePromoWorkbenchIntent({ action, command }))
  // An accepted intent has to come back with the same content, with nothing filled in.
  expect(checked).toEqual(isAllowed ? { action, command } : DATA_ERROR_MESSAGE)
})

/**
 * An object stands for one requirement: 'umbrella' is its id, the sole key of its binding
 * revisions and the target of its query.
 */
const object = {
  kind: 'object',
  operationKey: 'op',
  requirementId: 'umbrella',
  name: '旧伞',
  tileKey: 'tile',
  bindingRevisions: { umbrella: 0 },
  imageFingerprint: digest('a'),
  sourceImage: medium('main'),
  query: { requirement_id: 'umbrella', expected_binding_revision: 0, library_version: version('lib') },
}
/**
 * A person may cover several bindings at once, here 'face' and 'look'. The garment revision of
 * 'look' repeats the binding revision 1.
 */
const person = {
  kind: 'person',
  operationKey: 'op',
  roleId: 'grandma',
  personId: 'p1',
  name: '外婆',
  bindingRevisions: { face: 0, look: 1 },
  imageFingerprint: digest('a'),
  garmentRevisions: { look: 1 },
}

it('keeps what was confirmed on the phone, one for each role and requirement', () => {
  const [kept, role] = [validatePromoLocalConfirmation(object), validatePromoLocalConfirmation(person)]
  expect([kept, role]).toEqual([object, person])
  // An object is filed under its requirement and a person under the role, not under personId 'p1'.
  // Another person for 'grandma' therefore has the same key.
  expect([localConfirmationKey(kept), localConfirmationKey(role)]).toEqual(['asset:umbrella', 'person:grandma'])
})

// Two revisions are refused for an object though a person may have them, and a person with none at
// all is refused too.
it.each([
  ['of two requirements', { ...object, bindingRevisions: { umbrella: 0, station: 0 } }],
  ['that asks for another one', { ...object, query: { ...object.query, requirement_id: 'station' } }],
  ['without anything to send', { ...object, query: undefined }],
  ['of nothing', { ...person, bindingRevisions: {} }],
])('refuses a confirmation %s', (_, confirmation) => {
  expect(() => validatePromoLocalConfirmation(confirmation)).toThrow(DATA_ERROR_MESSAGE)
})

it('sends only people and assets together', () => {
  // The empty query is enough here: this validator accepts the choice without the fields a tile
  // query would need.
  const choice = { kind: 'asset', operation_key: 'op', requirement_id: 'umbrella', query: {} }
  const command = (one: object) => ({
    operation_key: 'all',
    scope_digest: digest('a'),
    binding_revisions: { umbrella: 0 },
    handoff_revision: 0,
    choices: [one],
  })
  expect(validatePromoAssetSnapshot(command(choice))).toEqual(command(choice))
  // The kind decides: the same choice passes as 'asset' and is refused as 'prop'.
  expect(() => validatePromoAssetSnapshot(command({ ...choice, kind: 'prop' }))).toThrow(DATA_ERROR_MESSAGE)
  const generated = { kind: 'person', operationKey: 'op', roleId: 'grandma' }
  // An additional field is dropped from a generated choice, whereas the intent commands above are
  // refused for one.
  expect(validatePromoGeneratedChoice({ ...generated, more: 1 })).toEqual(generated)
})
