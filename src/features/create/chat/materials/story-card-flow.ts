/*
 * Turns the server's raw assessment, or its failure, into one flat record that tells the interface
 * what to show and which actions to offer. The raw value is decoded leniently and searched for a
 * snapshot error; these two and the request phase give a single outcome. Questions, actions, codes
 * and feedback then follow from that outcome. Everything here is derived anew from the input, and
 * no state is kept between calls.
 */
import * as v from 'valibot'
import { chineseTextOr } from '@/lib/chinese-text'
import { decode, lenient, listOrEmpty, textIfGiven, trimmedOrEmpty } from '@/lib/decode'
import {
  assessmentErrorCode,
  joinReasons,
  localizeAssessmentReason,
  MATERIAL_ASSESSMENT_CODES,
  MATERIAL_DIMENSION_LABELS,
  MATERIAL_DIMENSIONS,
  MATERIAL_RICHNESS_COPY,
  MATERIAL_RICHNESS_LEVELS,
  uniqueTrimmed,
  type AssessmentErrorCode,
  type MaterialDimension,
} from './material-assessment'
import { assessmentFeedback, translateReasons } from './assessment-copy'
import type { DimensionView, MaterialAssessmentOutcome } from './assessment-view'

export type AssessmentAction =
  | 'request_assessment'
  | 'wait'
  | 'retry_assessment'
  | 'continue_interview'
  | 'confirm_key_facts'
  | 'optional_supplement'
  | 'view_story_card'
  | 'confirm_issue_card'

const questions = listOrEmpty(v.object({ text: trimmedOrEmpty }))
const texts = listOrEmpty(v.string())
/**
 * The fallback sits on each dimension, so a malformed one turns empty without costing the others
 * their content.
 */
const dimensionSchema = v.fallback(
  v.object({
    coverage: trimmedOrEmpty,
    rationale: trimmedOrEmpty,
    gaps: texts,
    suggestedQuestions: texts,
  }),
  { coverage: '', rationale: '', gaps: [], suggestedQuestions: [] },
)
const flag = lenient(v.boolean())
/**
 * An assessment that isn't an object becomes an empty one, whose empty status lets the request
 * phase decide the outcome. reviewedCandidate stays unknown here and is parsed apart, so that a
 * bad candidate can't spoil the rest.
 */
const assessmentSchema = v.fallback(
  v.object({
    status: trimmedOrEmpty,
    reason: trimmedOrEmpty,
    message: trimmedOrEmpty,
    snapshotHash: trimmedOrEmpty,
    optionalDeepening: questions,
    keyFactBlockers: questions,
    idempotency: lenient(v.object({ replayed: flag, clientRequestId: textIfGiven })),
    cardEligibility: lenient(v.object({ eligible: flag })),
    dimensions: v.fallback(v.optional(v.record(v.string(), dimensionSchema), {}), {}),
    reviewedCandidate: v.optional(v.unknown()),
  }),
  {
    status: '',
    reason: '',
    message: '',
    snapshotHash: '',
    optionalDeepening: [],
    keyFactBlockers: [],
    dimensions: {},
  },
)
type Assessment = v.InferOutput<typeof assessmentSchema>

const text = v.string()
/**
 * Strict about the fields that are named, while loose objects let further ones through to the
 * output.
 */
const candidateSchema = v.looseObject({
  contentHash: v.pipe(text, v.startsWith('sha256:')),
  promise: text,
  coreChange: v.looseObject({ before: text, pressureChoice: text, after: text }),
  structure: v.looseObject({ opening: text, development: text, turn: text, resolution: text }),
  gaps: v.array(text),
})
export type ReviewedCandidate = v.InferOutput<typeof candidateSchema>

export type AssessmentPhase = 'idle' | 'requesting' | 'request_failed'

export interface StoryCardFlowInput {
  /**
   * Decides only where the assessment doesn't: a snapshot error outranks every phase, and a status
   * outranks all but 'request_failed'.
   */
  requestPhase: AssessmentPhase
  /** The server's assessment, or its failure. */
  assessment: unknown
  /**
   * Tested for truthiness, so an empty string counts as having no card.
   */
  existingStoryCardId: string | null
  /**
   * Only an explicit false holds the card back; left out, it counts as ready.
   */
  issueCardContractReady?: boolean
}

/** What the assessment of the material comes to, and what can be done next. It never begins to write. */
export function deriveStoryCardFlow(input: StoryCardFlowInput) {
  const { requestPhase, existingStoryCardId } = input
  const assessment = decode(assessmentSchema, input.assessment ?? {})
  // Searches the raw input, because the decoded assessment has no field for error codes.
  const snapshotFailure = assessmentErrorCode(input.assessment, normalizeSnapshotError)
  const outcome = outcomeOf(requestPhase, assessment, snapshotFailure)
  // After a snapshot error the dimensions can't be relied on, so none are shown.
  const dimensions = snapshotFailure ? [] : MATERIAL_DIMENSIONS.map((key) => viewOfDimension(assessment, key))
  const confirmationQuestions =
    outcome === 'needs_key_confirmation' ? uniqueTrimmed(textsOf(assessment.keyFactBlockers)) : []
  const optionalQuestions = optionalQuestionsOf(outcome, assessment)
  const candidate = v.safeParse(candidateSchema, assessment.reviewedCandidate)
  // null means the server didn't say, which is kept apart from a plain false; the card needs a
  // true.
  const cardEligible = assessment.cardEligibility?.eligible ?? null
  const isDue = (outcome === 'ready_for_card' || outcome === 'optional_deepen') && cardEligible === true
  const isCardDue = isDue && !existingStoryCardId
  // No candidate is fine, but one that is present must parse. One with contentHash 'abc' leaves
  // the outcome at 'ready_for_card' and disables the card.
  const isContractReady = input.issueCardContractReady !== false && (!assessment.reviewedCandidate || candidate.success)
  const reason = assessment.reason || assessment.message
  // A blocked reason is given only when the card would otherwise be due, so an ineligible story or
  // one that has its card shows none. 'as const' keeps the fixed values as literal types in
  // StoryCardFlow.
  return {
    outcome,
    contractStatus: 'frozen',
    scaleStatus: 'frozen',
    wireVersion: 'material-assessment-v1',
    lumoCode: codeOf(outcome, snapshotFailure),
    requestId: assessment.idempotency?.clientRequestId ?? null,
    replayed: assessment.idempotency?.replayed === true,
    canRequestAssessment: ['idle', 'request_failed', 'system_retry'].includes(outcome),
    ignoreRepeatRequest: outcome === 'requesting',
    cardEligible,
    rejectedByRichness: false,
    issueCardEnabled: isCardDue && isContractReady,
    issueCardBlockedReason: isCardDue && !isContractReady ? 'awaiting_issue_contract' : null,
    issueCardHoldCopy: null,
    reviewedCandidate: candidate.success && !snapshotFailure && !existingStoryCardId ? candidate.output : null,
    snapshotHash: assessment.snapshotHash || null,
    sourceReason: assessment.reason || null,
    naturalLanguageFeedback: assessmentFeedback({
      outcome,
      reason,
      dimensions,
      confirmationQuestions,
      optionalQuestions,
    }),
    dimensions,
    confirmationQuestions,
    optionalQuestions,
    interviewFollowUpText: confirmationQuestions[0] ?? optionalQuestions[0] ?? null,
    asksFollowUp: confirmationQuestions.length + optionalQuestions.length > 0,
    primaryActions: assessmentActions(outcome, existingStoryCardId),
    writingHook: 'deferred_no_start',
    scheduledPush: 'must_not_trigger',
    startsWriting: false,
    startsBody: false,
    clientAction: snapshotFailure ? 'retry_or_wait' : null,
  } as const
}
export type StoryCardFlow = ReturnType<typeof deriveStoryCardFlow>

const textsOf = (entries: readonly { text: string }[]): string[] => entries.map((entry) => entry.text)

/**
 * The outcome picks the source: the server's optional questions when deepening is offered, the
 * dimensions' own suggestions when the material falls short, and none otherwise.
 */
function optionalQuestionsOf(outcome: MaterialAssessmentOutcome, assessment: Assessment): string[] {
  if (outcome === 'optional_deepen') return uniqueTrimmed(textsOf(assessment.optionalDeepening))
  if (outcome !== 'ineligible') return []
  // Follows the order of MATERIAL_DIMENSIONS rather than the server's, which matters because the
  // first question becomes the follow-up text.
  return uniqueTrimmed(MATERIAL_DIMENSIONS.flatMap((key) => assessment.dimensions[key]?.suggestedQuestions ?? []))
}

/**
 * Several server codes share one meaning here. Those that map to snapshot_version_mismatch lead to
 * waiting, the others to a retry.
 */
const SNAPSHOT_ERRORS: Readonly<Record<string, AssessmentErrorCode>> = {
  snapshot_unreadable: 'snapshot_unreadable',
  snapshot_unavailable: 'snapshot_unreadable',
  snapshot_read_failed: 'snapshot_unreadable',
  snapshot_version_mismatch: 'snapshot_version_mismatch',
  snapshot_inconsistent: 'snapshot_version_mismatch',
  snapshot_hash_mismatch: 'snapshot_version_mismatch',
  creation_material_assessment_unavailable: 'endpoint_unavailable',
}

/**
 * Handed to assessmentErrorCode as its translator; anything that isn't a known code gives null.
 */
export function normalizeSnapshotError(code: unknown): AssessmentErrorCode | null {
  const known = typeof code === 'string' ? code.trim() : ''
  // Looks at own keys only, so a code such as 'constructor' can't find something inherited.
  return Object.hasOwn(SNAPSHOT_ERRORS, known) ? (SNAPSHOT_ERRORS[known] ?? null) : null
}

/**
 * The order of the checks is the rule. A 'needs_confirmation' that comes with
 * snapshot_hash_mismatch gives 'system_wait', since nobody should confirm facts from a mismatched
 * snapshot.
 */
function outcomeOf(
  phase: AssessmentPhase,
  { status, optionalDeepening, idempotency }: Assessment,
  failure: AssessmentErrorCode | null,
): MaterialAssessmentOutcome {
  if (failure) return failure === 'snapshot_version_mismatch' ? 'system_wait' : 'system_retry'
  // Comes before the status, so an assessment still at hand doesn't hide that the latest request
  // failed.
  if (phase === 'request_failed') return 'request_failed'
  if (status === 'needs_confirmation') return 'needs_key_confirmation'
  if (status === 'ineligible') return 'ineligible'
  // Any other non-empty status counts as assessed, and whether there are optional questions makes
  // the difference.
  if (status) return optionalDeepening.length > 0 ? 'optional_deepen' : 'ready_for_card'
  if (phase === 'idle') return 'idle'
  // Only 'requesting' is left here; a replayed request is told apart from a fresh one.
  return idempotency?.replayed ? 'idempotent_replay' : 'requesting'
}

function codeOf(outcome: MaterialAssessmentOutcome, failure: AssessmentErrorCode | null): string | null {
  if (failure) return MATERIAL_ASSESSMENT_CODES[failure]
  if (outcome === 'request_failed') return MATERIAL_ASSESSMENT_CODES.unparseable
  // Offering to go deeper doesn't make the story less ready, so it shares the code.
  if (outcome === 'optional_deepen') return MATERIAL_ASSESSMENT_CODES.ready_for_card
  // The wider type lets every outcome be looked up; one without a code reads as undefined and
  // becomes null.
  const codes: Partial<Record<MaterialAssessmentOutcome, string>> = MATERIAL_ASSESSMENT_CODES
  return codes[outcome] ?? null
}

function viewOfDimension({ dimensions }: Assessment, key: MaterialDimension): DimensionView {
  const { coverage = '', rationale = '', gaps = [], suggestedQuestions = [] } = dimensions[key] ?? {}
  // An unknown level such as 'odd' becomes empty, and the verdict then falls back to the localized
  // rationale.
  const level = MATERIAL_RICHNESS_LEVELS.find((known) => known === coverage) ?? ''
  const evidence = localizeAssessmentReason(rationale)
  return {
    key,
    label: MATERIAL_DIMENSION_LABELS[key],
    coverage: level,
    rawEvidence: rationale,
    evidence,
    rawGaps: joinReasons(gaps),
    gaps: translateReasons(gaps),
    suggestedFollowUps: joinReasons(suggestedQuestions),
    verdictText: level ? MATERIAL_RICHNESS_COPY[level] : evidence,
  }
}

/**
 * Being a full Record, it won't compile when a new outcome has no actions. The order within a list
 * is the order in which callers receive them.
 */
const ACTIONS: Readonly<Record<MaterialAssessmentOutcome, readonly AssessmentAction[]>> = {
  idle: ['request_assessment'],
  requesting: ['wait'],
  idempotent_replay: ['wait'],
  request_failed: ['retry_assessment', 'continue_interview'],
  system_retry: ['retry_assessment', 'continue_interview'],
  system_wait: ['wait', 'retry_assessment'],
  needs_key_confirmation: ['confirm_key_facts', 'continue_interview'],
  ineligible: ['continue_interview'],
  optional_deepen: ['optional_supplement', 'continue_interview', 'confirm_issue_card'],
  ready_for_card: ['confirm_issue_card', 'continue_interview'],
}

/** A story that has its card already shows it instead of issuing another. */
export const assessmentActions = (
  outcome: MaterialAssessmentOutcome,
  existingStoryCardId: string | null,
): AssessmentAction[] =>
  ACTIONS[outcome].map((action) =>
    action === 'confirm_issue_card' && existingStoryCardId ? 'view_story_card' : action,
  )

/**
 * Each message is compared as a whole, so it must match the server's wording to the letter.
 */
const SNAPSHOT_FAILURES = [
  {
    code: 'snapshot_version_mismatch',
    message: 'assessment snapshot version is inconsistent; recover then reassess',
    copy: '素材版本正在核对，请稍后重试。',
  },
  {
    code: 'snapshot_unreadable',
    message: 'authoritative assessment snapshot cannot be read; recover then reassess',
    copy: '素材暂时无法核对，请稍后重试。',
  },
] as const

/** What a failed loop says. What the server tells its engineers is no reading matter. */
export function snapshotFailureCopy(failure: { code?: string | null; message?: string | null } | null | undefined): {
  copy: string
  isSnapshotSystemFailure: boolean
} {
  if (!failure) return { copy: '', isSnapshotSystemFailure: false }
  const { code, message } = failure
  // The code is tried against all entries before any message, so a known code wins over a message
  // that says something else.
  const known =
    SNAPSHOT_FAILURES.find((one) => one.code === code) ?? SNAPSHOT_FAILURES.find((one) => one.message === message)
  // An unknown failure may show its own message only by way of chineseTextOr, with empty text as
  // the fallback.
  return { copy: known?.copy ?? chineseTextOr(message, ''), isSnapshotSystemFailure: known !== undefined }
}

/**
 * null means the card may be confirmed; otherwise the text says why not. An enabled card alone
 * isn't enough: an eligible assessment with a snapshot hash but no clientRequestId is still
 * blocked.
 */
export const storyCardConfirmBlock = ({ issueCardEnabled, requestId, snapshotHash }: StoryCardFlow): string | null =>
  issueCardEnabled && requestId && snapshotHash ? null : '请先完成评估后再确认出卡'
