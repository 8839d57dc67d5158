/**
 * Builds plain sample records in the shape the server sends, before any decoding. The builders
 * nest: workspace() and useView() are put together from requirement(), version(), medium() and
 * digest(), which repeats one character to the 64 places of a SHA-256 in hex. Where a builder
 * takes "more", it is spread last, so a test overrides whole top-level fields and keeps the rest.
 */
export const digest = (digit: string): string => digit.repeat(64)
export const version = (ref: string) => ({ ref, sha256: digest('a') })
/**
 * Without a role the ref becomes "media-plain" and the record has no role key at all, since
 * spreading undefined adds nothing.
 */
export const medium = (role?: string) => ({
  media_version_ref: `media-${role ?? 'plain'}`,
  sha256: digest('b'),
  byte_count: '1200',
  ...(role && { role }),
})

export const requirement = (requirementId: string, kind = 'prop', more: object = {}) => ({
  requirement_id: requirementId,
  kind,
  entity_ref: `entity-${requirementId}`,
  look_ref: null,
  constraints: [{ key: 'age_stage', value: '青年', origin: 'source_fact' }],
  required: true,
  fulfillment_mode: 'exact_asset',
  embedded_in: null,
  dependencies: [],
  ...more,
})

/** A prop that was chosen, and a scene that wasn't yet. */
export const workspace = (more: object = {}) => ({
  requirements: [requirement('umbrella'), requirement('station', 'scene')],
  coverage: {
    state: 'incomplete',
    handoff_revision: 3,
    handoff: null,
    items: [
      { requirement_id: 'umbrella', state: 'registered_bindable', required: true, binding_revision: 2 },
      { requirement_id: 'station', state: 'missing_candidate', required: true, binding_revision: 0 },
    ],
  },
  operations: [],
  selected_assets: [
    { requirement_id: 'umbrella', binding_revision: 2, library_version: version('lib-1'), media: [medium('main')] },
  ],
  handoff_input: null,
  handoff_recovery: null,
  ...more,
})

/**
 * Overrides are not merged in depth: passing a subject replaces the whole default subject, so its
 * media and kind must be given again.
 */
export const useView = (more: object = {}) => ({
  view_ref: 'view-1',
  state: 'ready',
  phase: 'view_ready',
  view_digest: digest('c'),
  requirement_id: 'umbrella',
  expected_binding_revision: 0,
  origin: 'library',
  save_to_personal_library: false,
  purpose_version: 'promo-personal-library-use.v1',
  source: { work_id: 'work-1', version_id: 'version-1', title: '雨停之前' },
  dependencies: [],
  subject: {
    schema_version: 'recognition-subject.v1',
    canonical_version: 'canonical-v1',
    project_id: 'project-1',
    subject_ref: 'subject-1',
    look_ref: null,
    kind: 'prop',
    definition: '一把旧伞',
    media: [medium('main')],
    relations: [],
    dependencies: [],
  },
  subject_digest: digest('d'),
  issue_code: null,
  ...more,
})
