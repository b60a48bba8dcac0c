/** The service sends no real mail. This link makes the application that runs it open the page with its mails. */
export const LOCAL_MAILS_LINK = "corvane://mails";
