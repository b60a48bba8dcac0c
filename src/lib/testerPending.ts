/** The mark of a tab whose new account still owes the tester agreement. */
export const TESTER_PENDING_KEY = "corvane_tester_pending";
