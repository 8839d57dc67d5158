/*
 * Supplies sample props for the interview screens of both sides, the author's and the invited
 * guest's. Shared records come first, several derived from `SAMPLE_INTERVIEW` or from the
 * features' own factories, and the export spreads them into states with small overrides. Guest
 * screens pass through `asGuest`, which wraps the lazily loaded component in `GuestPage` before
 * `sampleOf` receives it. Question ids made here tie the questions, the active question and the
 * drafts together, so they must change together.
 */
import { defineComponent, h, type Component } from 'vue'
import { EMPTY_INVITE_FORM, inviteFormOf, SAMPLE_INTERVIEW } from '@/features/create/interviews/author/invite-form'
import { createAnswerSession } from '@/features/create/interviews/invitation/answer-session'
import { createDraft } from '@/features/create/interviews/self/self-answer-draft'
import { emptySelfInterviewView } from '@/features/create/interviews/self/self-interview-core'
import { sampleOf } from '../screen-sample'

const LONG_TITLE = '外婆的红雨伞，和每个下雨天她在校门口等我的那些年'
const FAILED = '采访记录读取失败，请检查网络'

/**
 * `as const` keeps `status` and the other fields as literal types; a plain object would widen them
 * to `string`.
 */
const returned = {
  id: 'i1',
  title: LONG_TITLE,
  status: 'returned',
  statusLabel: '已回流',
  summary: '3 个问题 · 1 条回答',
  canOpenSummary: true,
} as const
/**
 * The ongoing list shows this entry twice, the second time with a new id and a short title, so a
 * long and a short title stand side by side.
 */
const mine = { id: 'i1', initial: '采', title: LONG_TITLE, caption: '已回答 1/3 个问题', actionLabel: '查看' }

const invite = { stickyLabel: '发送采访邀请', busy: false, disabled: false, loading: false, error: '', hasLink: false }

/**
 * Just the prompt is kept, and ids come from the position: the first question is `q0`, the second
 * `q1`. `self` refers to `q0` by that name.
 */
const questions = SAMPLE_INTERVIEW.questions.map(({ prompt }, index) => ({ questionId: `q${index}`, prompt }))
const invitation = {
  inviter: '创作者邀请你',
  title: LONG_TITLE,
  context: '本次采访包含 3 个问题。',
  note: '可在回答页输入文字，内容提交后仅回流给发起者用于创作。',
  questions,
}
/**
 * Stands for an invitation whose content has not been shown: the title is replaced by a request to
 * verify and the questions are emptied. The guest's loading, failed, expired and answered states
 * share it and differ in flags and message.
 */
const unread = { ...invitation, inviter: '采访邀请', title: '请先验证邀请', questions: [] }

/**
 * The session factory supplies the base fields and the lines after it move the session to
 * `chatting`, so the spread has to stay first. If there were no questions, the opening message
 * would fall back to an empty text instead of `undefined`.
 */
const talk = {
  ...createAnswerSession('i1'),
  phase: 'chatting',
  capabilityToken: 'sample',
  messages: [{ role: 'agent', text: questions[0]?.prompt ?? '' }],
} as const
const chat = { session: talk, loading: false, recoveryBusy: false, canRetryOriginal: true }

/**
 * Used twice: as the head of the open interview in `self`, and as the list entries of the
 * `choosing` state, where the copy `i2` is closed.
 */
const summary = { interviewId: 'i1', title: LONG_TITLE, state: 'open' }
/**
 * The active question and the draft's map key are both `q0`, the id of the first generated
 * question. With a different key the draft would belong to no listed question. Every question is
 * answerable and has no saved answer, so the confirmed text exists just as a draft.
 */
const self = {
  ...emptySelfInterviewView(),
  loaded: true,
  interview: {
    ...summary,
    questions: questions.map((question) => ({ ...question, canAnswer: true, blockedReason: null, answer: null })),
  },
  activeQuestionId: 'q0',
  drafts: new Map([['q0', { ...createDraft(null), text: '是外公从上海带回来的。', confirmed: true }]]),
}

/** Invited people see everything a size larger. */
const asGuest =
  <Screen extends Component>(load: () => Promise<{ default: Screen }>) =>
  async (): Promise<{ default: Screen }> => {
    // Both modules load in parallel, and nothing is imported until the returned loader is called.
    // If either import fails, the loader rejects as a whole.
    const [{ default: Screen }, { default: GuestPage }] = await Promise.all([
      load(),
      import('@/features/create/interviews/guest/GuestPage.vue'),
    ])
    // The wrapper declares no props, so everything passed to it arrives in `attrs`. With
    // `inheritAttrs` left on, Vue would also apply those values to `GuestPage`, the root of this
    // component, besides the explicit hand-over to `Screen`.
    const page = defineComponent({
      inheritAttrs: false,
      // `setup` returns a render function, and `attrs` is read inside it, so each render passes on
      // the current values. The inner function is the default slot of `GuestPage`, which places
      // the screen inside the guest page.
      setup:
        (_, { attrs }) =>
        () =>
          h(GuestPage, () => h(Screen, attrs)),
    })
    // The cast gives the wrapper the type of the screen it wraps, so callers still see that
    // screen's props although the wrapper itself declares none. The type checker can't confirm
    // this; it holds because `attrs` is forwarded whole.
    return { default: page as unknown as Screen }
  }
const guestShell = { insetTop: 'immersive' } as const

/**
 * A few states depend on small differences. In the summary, each question adds one entry and just
 * index 0 adds an answer, so three questions would give four entries: question, answer, question,
 * question. In `InterviewScreen`, `choosing` and `empty` both clear the interview and differ by
 * the `items` list, while `loading` and `failed` start from a fresh view and so carry no drafts.
 * In `H5ChatScreen`, `unconfirmed` keeps the messages and `failed` empties them.
 */
export default {
  MyInterviewsScreen: sampleOf(() => import('@/features/create/interviews/author/MyInterviewsScreen.vue'), {
    route: 'pages/me/my-interviews',
    shell: { showTab: true },
    states: {
      full: {
        tab: 'ongoing',
        items: [mine, { ...mine, id: 'i2', title: '末班轮渡' }],
        phase: 'ready',
        statusMessage: '',
      },
      loading: { tab: 'ongoing', items: [], phase: 'loading', statusMessage: '' },
      failed: { tab: 'ongoing', items: [], phase: 'error', statusMessage: FAILED },
      empty: { tab: 'invited', items: [], phase: 'ready', statusMessage: '' },
    },
  }),
  InviteManageScreen: sampleOf(() => import('@/features/create/interviews/author/InviteManageScreen.vue'), {
    route: 'pages/create/invite-manage',
    states: {
      full: {
        items: [returned, { ...returned, id: 'i2', title: '末班轮渡', status: 'pending', statusLabel: '待回答' }],
      },
    },
  }),
  InterviewStatusScreen: sampleOf(() => import('@/features/create/interviews/author/InterviewStatusScreen.vue'), {
    route: 'pages/create/invite-manage',
    states: {
      loading: { title: '采访回流', kind: 'loading', leaveLabel: '返回' },
      failed: { title: '采访回流', kind: 'error', message: '暂时无法读取采访记录', leaveLabel: '返回', canRetry: true },
      empty: { title: '采访回流', kind: 'empty', message: '还没有采访记录', leaveLabel: '返回' },
    },
  }),
  InterviewSummaryScreen: sampleOf(() => import('@/features/create/interviews/author/InterviewSummaryScreen.vue'), {
    route: 'pages/create/interview-summary',
    states: {
      full: {
        summary: {
          title: LONG_TITLE,
          status: 'success',
          statusLabel: '已回流',
          meta: '3 个问题 · 1 条回答',
          conclusion: '以下为采访原始问答。',
          qa: questions.flatMap(({ prompt }, index) => [
            { role: '问', text: prompt } as const,
            ...(index ? [] : [{ role: '答', text: '是外公从上海带回来的，伞骨换过两次，伞面一直没舍得换。' } as const]),
          ]),
        },
      },
    },
  }),
  H5InviteScreen: sampleOf(() => import('@/features/create/interviews/author/H5InviteScreen.vue'), {
    route: 'pages/h5/h5-invite',
    states: {
      full: { ...invite, context: inviteFormOf({ ...SAMPLE_INTERVIEW, title: LONG_TITLE }) },
      loading: { ...invite, context: EMPTY_INVITE_FORM, loading: true },
      failed: { ...invite, context: EMPTY_INVITE_FORM, error: FAILED, disabled: true, stickyLabel: '读取失败' },
    },
  }),
  InterviewScreen: sampleOf(() => import('@/features/create/interviews/self/InterviewScreen.vue'), {
    route: 'pages/create/interview',
    states: {
      full: { view: self },
      choosing: {
        view: { ...self, interview: null, items: [summary, { ...summary, interviewId: 'i2', state: 'closed' }] },
      },
      loading: { view: { ...emptySelfInterviewView(), loading: true } },
      failed: { view: { ...emptySelfInterviewView(), error: FAILED } },
      empty: { view: { ...self, interview: null } },
    },
  }),
  H5AcceptScreen: sampleOf(
    asGuest(() => import('@/features/create/interviews/guest/H5AcceptScreen.vue')),
    {
      route: 'pages/h5/h5-accept',
      shell: guestShell,
      states: {
        full: { context: invitation, loading: false },
        loading: { context: unread, loading: true },
        failed: { context: unread, loading: false, unread: true, statusMessage: '采访邀请读取失败，请检查网络' },
        expired: { context: unread, loading: false, statusMessage: '邀请已过期' },
        answered: { context: unread, loading: false, statusMessage: '邀请已使用，无法再次回答', answered: true },
      },
    },
  ),
  H5ChatScreen: sampleOf(
    asGuest(() => import('@/features/create/interviews/guest/H5ChatScreen.vue')),
    {
      route: 'pages/h5/h5-chat',
      shell: guestShell,
      states: {
        full: chat,
        unconfirmed: { ...chat, session: { ...talk, phase: 'unknown', message: '原回答结果仍待核验，可继续查询' } },
        loading: { ...chat, loading: true },
        failed: {
          ...chat,
          session: { ...talk, phase: 'failed', messages: [], message: '采访问题暂不可用，请返回邀请页重试' },
        },
      },
    },
  ),
  H5CompleteScreen: sampleOf(
    asGuest(() => import('@/features/create/interviews/guest/H5CompleteScreen.vue')),
    {
      route: 'pages/h5/h5-complete',
      shell: guestShell,
      states: {
        full: {
          context: {
            title: '本次回答已提交',
            body: '这条回答将回流给采访发起者，作者采用前不会公开展示。',
            duration: '未提供',
            status: '已提交，待作者处理',
            visibility: '仅采访发起者可见',
          },
        },
      },
    },
  ),
  PendingAnswerScreen: sampleOf(
    asGuest(() => import('@/features/create/interviews/guest/PendingAnswerScreen.vue')),
    {
      route: 'pages/h5/h5-complete',
      shell: guestShell,
      states: { failed: { message: '暂时无法确认这条回答的原提交回执，请返回采访核验', canVerify: true } },
    },
  ),
}
