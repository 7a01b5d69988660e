/** What a new user chooses first. */
export type OnboardingDecision = 'join-invited' | 'skip-invited' | 'create-ov' | 'have-join-link' | 'cancel'
