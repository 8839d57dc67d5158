import type { FlowBase } from './flow-base'

export type FlowForm = ReturnType<typeof createFlowForm>

export function createFlowForm(parts: FlowBase) {
  const { sheets } = parts
  return {
    isAskingForPictures: (): boolean => false,
    closeConsent: (): void => undefined,
    closePerson: (): void => parts.persons.close(),
    closeCandidate: (): void => parts.objects.close(),
    close: (): void => void (sheets.isFormOpen = false),
    closeCreateSheet(): void {
      parts.persons.close()
      sheets.overlay = ''
    },
    personStarted: (_key: string): void => undefined,
    personFinished: (_key: string, _outcome: string): void => undefined,
    hide: (): void => undefined,
  }
}
