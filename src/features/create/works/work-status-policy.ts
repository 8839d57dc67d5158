/**
 * Holds one row for each status of a work, with its label, tone and permitted actions, and looks
 * the row up by status. Editing and submitting go together, open for drafts and rejected works;
 * promos and production need a published work. The status type and the list of statuses both come
 * from the table's keys.
 */
export interface WorkStatusPolicy {
  label: string
  tone: 'gold' | 'brand' | 'danger' | 'success' | 'muted'
  canEdit: boolean
  canSubmit: boolean
  canCreatePromo: boolean
  canPurchaseProduction: boolean
}

const WORK_STATUS_POLICIES = {
  generating: {
    label: '生成中',
    tone: 'gold',
    canEdit: false,
    canSubmit: false,
    canCreatePromo: false,
    canPurchaseProduction: false,
  },
  draft: {
    label: '未发布',
    tone: 'gold',
    canEdit: true,
    canSubmit: true,
    canCreatePromo: false,
    canPurchaseProduction: false,
  },
  reviewing: {
    label: '审核中',
    tone: 'brand',
    canEdit: false,
    canSubmit: false,
    canCreatePromo: false,
    canPurchaseProduction: false,
  },
  rejected: {
    label: '审核未通过',
    tone: 'danger',
    canEdit: true,
    canSubmit: true,
    canCreatePromo: false,
    canPurchaseProduction: false,
  },
  published: {
    label: '已发布',
    tone: 'success',
    canEdit: false,
    canSubmit: false,
    canCreatePromo: true,
    canPurchaseProduction: true,
  },
  delisted: {
    label: '已下架',
    tone: 'danger',
    canEdit: false,
    canSubmit: false,
    canCreatePromo: false,
    canPurchaseProduction: false,
  },
  unavailable: {
    label: '状态暂不可用',
    tone: 'muted',
    canEdit: false,
    canSubmit: false,
    canCreatePromo: false,
    canPurchaseProduction: false,
  },
} as const satisfies Record<string, WorkStatusPolicy>

export type WorkStatus = keyof typeof WORK_STATUS_POLICIES
/**
 * Object.keys is typed as plain strings, hence the cast. The stored-work schema and the story
 * decoder check against this list, so a new row in the table makes its status acceptable there
 * too.
 */
export const WORK_STATUSES = Object.keys(WORK_STATUS_POLICIES) as WorkStatus[]

/** What a work is called in its status, and what may be done with it. */
export function workStatusPolicy(status: WorkStatus): WorkStatusPolicy {
  return WORK_STATUS_POLICIES[status]
}
