import type { CandidateIconName } from './candidate-icon-paths'

/** Without a statement there is no mark. */
export const GENDER_MARKS: ReadonlyMap<string, { icon: CandidateIconName; label: string }> = new Map([
  ['female', { icon: 'genderFemale', label: '女' }],
  ['male', { icon: 'genderMale', label: '男' }],
])
