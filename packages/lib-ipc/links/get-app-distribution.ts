/** Tells the cloud which edition of the application an invitation comes from. */
export const getAppDistribution = () => 'standard'
