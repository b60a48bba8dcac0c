/**
 * Types just enough of this module to start a server, learn its port and stop it.
 */
declare module "s3rver" {
  export default class S3rver {
    constructor(options: object);
    run(): Promise<{ port: number }>;
    close(): Promise<void>;
  }
}
