/** Where the premiere lab can be entered. */
export const LAB_SCENES = [
  { scene: 'lobby', label: '大厅' },
  { scene: 'ticket', label: '票券' },
  { scene: 'carpet', label: '红毯' },
  { scene: 'theater', label: '放映' },
] as const

export type LabScene = (typeof LAB_SCENES)[number]['scene']
