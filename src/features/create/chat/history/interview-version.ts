const STRUCTURED_VERSIONS = new Set([
  '1.11.408',
  '1.11.409-lumo.1',
  '1.11.409-lumo.2',
  '1.11.409-lumo.3',
  '1.11.419-shared.2',
  '1.11.419-shared.2-ge6e52de',
  '1.11.420-shared.1-g68313a3',
  '1.11.421-shared.1',
  '1.11.421-shared.2',
  '1.11.421-shared.3',
  '1.11.421-shared.4',
])

/** Whether the interviewer leads the interview to an end of its own. */
export const isStructuredInterviewVersion = (version: string | null | undefined): boolean =>
  STRUCTURED_VERSIONS.has(version ?? '')
