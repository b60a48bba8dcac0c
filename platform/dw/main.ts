/** The runtime's command-line tool. */
process.exitCode = 2;
