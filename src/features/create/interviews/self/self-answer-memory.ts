import type { SelfAnswer, SelfInterview } from './self-answer-records'

/** Keeps the newest answer to each question: a reply that was on its way for long may still carry an older one. */
export function createSelfAnswerMemory() {
  const answers = new Map<string, Map<string, SelfAnswer>>()

  function remember(answer: SelfAnswer): void {
    const { interviewId, questionId, revision } = answer
    const own = answers.get(interviewId) ?? new Map<string, SelfAnswer>()
    answers.set(interviewId, own)
    if (revision > (own.get(questionId)?.revision ?? 0)) own.set(questionId, answer)
  }

  return {
    remember,
    /** The same interview with its newest answers. */
    refresh(interview: SelfInterview): SelfInterview {
      const own = answers.get(interview.interviewId)
      const questions = interview.questions.map((question) => {
        const { questionId, answer } = question
        const known = own?.get(questionId)
        return known && known.revision > (answer?.revision ?? 0) ? { ...question, answer: known } : question
      })
      for (const { answer } of questions) if (answer) remember(answer)
      return { ...interview, questions }
    },
    forget: (interviewId: string): void => void answers.delete(interviewId),
    forgetAll: (): void => answers.clear(),
  }
}
