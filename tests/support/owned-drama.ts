/** A drama as its owner's server calls tell it. */
export const approvedVersion = {
  releaseId: 'r1',
  versionId: 'v1',
  revision: 3,
  preset: 'public',
  title: '红伞',
  intro: '雨夜里的一把伞',
  coverUrl: null,
  coverMediaId: null,
  publishedAt: null,
  coverSource: 'upload',
  tags: [],
}

/**
 * The ground on which a publication's rights are laid. Its keys are also the only names that may
 * be granted.
 */
const mayNothing = {
  canEdit: false,
  canSubmit: false,
  canRestore: false,
  canDelist: false,
  canPremiere: false,
  canPublish: false,
}

/**
 * Granting canEdit alone leaves the other five rights false. The changes are spread last, so
 * capabilities given among them replace the whole set, grants included.
 */
export const samplePublication = (
  workStatus: string,
  { may = [], ...changes }: { may?: (keyof typeof mayNothing)[] } & Record<string, unknown> = {},
) => ({
  schemaVersion: 1,
  revision: 5,
  workStatus,
  firstPublishedAt: null,
  online: null,
  currentApproved: null,
  candidate: null,
  delistKind: 'none',
  delistReason: null,
  suppressionRevision: 0,
  hasUnsubmittedChanges: false,
  capabilities: { ...mayNothing, ...Object.fromEntries(may.map((name) => [name, true])) },
  ...changes,
})

/**
 * Changes replace whole fields: new metadata with only a title loses the summary and the tags.
 * There is no publication unless the changes bring one.
 */
export const sampleOwnedDrama = (changes: object = {}) => ({
  assetId: 'd1',
  draftSequence: 2,
  metadataRevision: 4,
  episodeIds: ['e1', 'e2'],
  metadata: { title: '红伞', summary: '雨夜里的一把伞，一直没有等到来取它的人。', tags: ['雨'] },
  visibility: 'public_candidate',
  releasePreset: 'public',
  openSubmission: null,
  releaseMode: null,
  homePreviews: [{ episodeId: 'e1', previewMediaId: 'm1', revision: 1, state: 'ready' }],
  homePreviewBinding: null,
  ...changes,
})

/**
 * Approved but not online yet: online stays null, and the revision is 5.
 */
export const approvedDrama = (changes: object = {}) =>
  sampleOwnedDrama({
    publication: samplePublication('approved', {
      currentApproved: approvedVersion,
      may: ['canPublish', 'canPremiere'],
    }),
    ...changes,
  })

/**
 * The same version is approved and online, one revision later. A publication among the changes
 * replaces this one entirely.
 */
export const publishedDrama = (changes: object = {}) =>
  sampleOwnedDrama({
    releaseMode: 'scheduled',
    publication: samplePublication('published', {
      revision: 6,
      online: approvedVersion,
      currentApproved: approvedVersion,
      may: ['canEdit', 'canDelist'],
    }),
    ...changes,
  })
