/*
 * Supplies the interviews and invites that a world starts with. interviewsOf asks for the
 * interviews once for each account that has samples, and for the invites once. Each call builds
 * new objects, so answers and tokens added in one world do not show up in another.
 */
import { findSamplePerson } from '../../people'
import type { Interview, Invite } from './interview'

const AUTHOR_ID = findSamplePerson('linwan')?.userId ?? ''
const DAY_MS = 24 * 3_600_000

/**
 * The name becomes part of the interview and answer ids, so it has to be unique among the samples.
 * Question ids come from the order of the prompts: moving a prompt without the keys of answers
 * puts an answer under the wrong question.
 */
interface Sample {
  name: string
  title: string
  state?: Interview['state']
  prompts: string[]
  /** By the places of their questions. */
  answers?: Record<number, { text: string; mediaId?: string; isSelf?: boolean }>
}

const SAMPLES: readonly Sample[] = [
  {
    name: 'umbrella',
    title: '外婆的红雨伞',
    prompts: [
      '您还记得那把红雨伞吗？它最早是从哪里来的？',
      '下雨天去接孩子放学，路上您都说些什么？',
      '灯笼巷的修伞铺，当年是什么样子？',
      '有没有哪一天，您特别舍不得？',
      '要是把这把伞交给下一个人，您想对他说什么？',
    ],
    answers: {
      1: { text: '也没说什么，就问她冷不冷。她把手塞进我口袋里，我就知道是冷了。' },
      2: { text: '铺子窄得很，门口挂着三盏灯笼，下雨的时候最热闹。', isSelf: true },
    },
  },
  {
    name: 'night-train',
    title: '爸爸跑夜车的那些年',
    prompts: ['第一次上夜车，您多大？', '车上最难忘的一位乘客是谁？', '过年回不了家的时候，您怎么过？'],
  },
  {
    name: 'wedding',
    title: '爷爷奶奶的婚礼',
    state: 'closed',
    prompts: ['你们是怎么认识的？', '婚礼那天吃了什么？'],
    answers: {
      0: { text: '厂里放电影，她坐我前面，头发挡着我了。' },
      1: { text: '', mediaId: 'media-wedding-table' },
    },
  },
]

/** All who have samples have the same ones, each under ids of their own. */
export const sampleInterviews = (ownerId: string): Interview[] =>
  SAMPLES.map(({ name, title, state = 'open', prompts, answers = {} }) => ({
    interviewId: interviewIdOf(name, ownerId),
    ownerId,
    title,
    state,
    questions: prompts.map((prompt, place) => ({ questionId: questionIdAt(place), prompt })),
    answers: Object.entries(answers).map(([place, { text, mediaId = null, isSelf = false }]) => ({
      answerId: `answer-${name}-${place}`,
      questionId: questionIdAt(Number(place)),
      text,
      mediaId,
      isSelf,
      revision: 1,
    })),
  }))

/**
 * Places count from 0 and ids from 1, so the answer kept under 1 belongs to `question-2`, the
 * second prompt. Its answerId keeps the bare place and ends in 1.
 */
const questionIdAt = (place: number): string => `question-${place + 1}`

/** Links and tests name those of 林晚. */
const interviewIdOf = (name: string, ownerId: string): string =>
  ownerId === AUTHOR_ID ? `interview-${name}` : `interview-${name}-${ownerId}`

/** Links to open without inviting anybody first: `/pages/h5/h5-accept?inviteId=invite-open`. */
export function sampleInvites(): Invite[] {
  // Changes are spread last and so win over the defaults. Each invite needs a Set of its own,
  // because the exchange adds tokens to it.
  const invite = (inviteId: string, changes: Partial<Invite> = {}): Invite => ({
    inviteId,
    invitationId: `filed-${inviteId}`,
    interviewId: interviewIdOf('umbrella', AUTHOR_ID),
    expiresAtMs: Date.now() + 7 * DAY_MS,
    capabilities: new Set(),
    ...changes,
  })
  // An expiry of 0 lies in 1970, which stateOf reports as expired. The revoked and the used one
  // keep the seven days.
  return [
    invite('invite-open'),
    invite('invite-expired', { expiresAtMs: 0 }),
    invite('invite-revoked', { isRevoked: true }),
    invite('invite-used', { isUsed: true }),
  ]
}
