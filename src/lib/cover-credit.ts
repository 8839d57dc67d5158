export type CoverSource = 'ai' | 'upload' | ''

export function normalizeCoverSource(value: unknown): CoverSource {
  return value === 'ai' || value === 'upload' ? value : ''
}

/** The line under a cover that the user has opened; empty when the cover needs none. */
export function aiCoverNotice({ coverSource, revealed }: { coverSource: unknown; revealed: boolean }): string {
  return revealed && normalizeCoverSource(coverSource) === 'ai' ? '本封面由AI创作生成。' : ''
}
