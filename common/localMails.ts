/** Without a mail server the service sends no mail. This link makes the application that runs it open the page with its mails. */
export const LOCAL_MAILS_LINK = "corvane://mails";
