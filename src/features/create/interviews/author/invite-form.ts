export type InviteChannel = 'wechat' | 'platform'

/** What an interview's owner checks before inviting somebody. */
export interface InviteForm {
  /** Who is to be asked. */
  target: string
  title: string
  hint: string
  /** Is shared with the link. */
  intro: string
  questions: readonly (readonly [number: string, prompt: string])[]
  channel: InviteChannel
}

/** Before the interview was read. */
export const EMPTY_INVITE_FORM: InviteForm = {
  target: '亲友',
  title: '采访邀请',
  hint: '采访内容以服务端记录为准',
  intro: '邀请亲友回答采访问题，提交内容仅回流给发起者。',
  questions: [],
  channel: 'wechat',
}

interface InviteSubject {
  title: string
  questions: readonly { prompt: string }[]
}

export const inviteFormOf = ({ title, questions }: InviteSubject): InviteForm => ({
  target: '亲友',
  title,
  hint: '请确认问题后再发送邀请',
  intro: `我想邀请您参与「${title}」采访。提交内容仅回流给发起者。`,
  questions: questions.map(({ prompt }, index) => [String(index + 1), prompt]),
  channel: 'wechat',
})

export const SAMPLE_INTERVIEW: InviteSubject = {
  title: '外婆的红雨伞',
  questions: [
    { prompt: '那把红雨伞，最早是从哪里来的？' },
    { prompt: '下雨天去接孩子，您会说些什么？' },
    { prompt: '想把它交给谁？' },
  ],
}
