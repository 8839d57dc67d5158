export interface PersonDescriptionForm {
  description: string
  city: string
  year: string
  /** Where no year is known. */
  era: string
}

/** The words by which a person is drawn, and the part of them that holds for every age. */
export function composePersonDescription(base: string, { description, city, year, era }: PersonDescriptionForm) {
  const line = (title: string, value: string): string[] => (value.trim() ? [`${title}：${value.trim()}`] : [])
  const time = year.trim() ? line('年份', year) : line('年代', era)
  const requirements = [...line('补充描述', description), ...line('所在城市', city), ...time].join('\n')
  return { description: [base.trim(), requirements].filter(Boolean).join('\n'), shared_requirements: requirements }
}
