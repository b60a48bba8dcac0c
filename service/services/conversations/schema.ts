/** The tables of the history. Bodies lie apart from the rows that are listed, and are encrypted. */

export const CONVERSATION_MIGRATIONS = [
  `CREATE TABLE conversations (
    key INTEGER PRIMARY KEY, account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, id TEXT NOT NULL,
    tool TEXT NOT NULL, title TEXT, search_text TEXT NOT NULL, encrypted INTEGER NOT NULL, privacy TEXT NOT NULL,
    scope TEXT NOT NULL DEFAULT 'private', project_id TEXT, vendor TEXT, model TEXT, updated_at INTEGER NOT NULL,
    UNIQUE (account_id, id)
  ) STRICT;
  CREATE INDEX conversations_by_time ON conversations (account_id, updated_at, key);
  CREATE TABLE conversation_bodies (
    key INTEGER PRIMARY KEY REFERENCES conversations ON DELETE CASCADE, body BLOB NOT NULL
  ) STRICT;
  CREATE TABLE conversation_vectors (
    key INTEGER PRIMARY KEY REFERENCES conversations ON DELETE CASCADE, vector BLOB NOT NULL
  ) STRICT;
  CREATE TABLE conversation_shares (
    id TEXT PRIMARY KEY, account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
    conversation_key INTEGER NOT NULL REFERENCES conversations ON DELETE CASCADE, mode TEXT NOT NULL,
    target_type TEXT NOT NULL, target_id TEXT NOT NULL, note TEXT, created_at INTEGER NOT NULL
  ) STRICT;
  CREATE INDEX conversation_shares_by_time ON conversation_shares (account_id, created_at);
  CREATE INDEX conversation_shares_by_conversation ON conversation_shares (conversation_key);

  CREATE VIRTUAL TABLE conversation_words USING fts5(tokens, content = '', contentless_delete = 1);
  CREATE VIRTUAL TABLE conversation_titles USING fts5(
    search_text, content = 'conversations', content_rowid = 'key', tokenize = 'trigram case_sensitive 1'
  );
  INSERT INTO conversation_titles (conversation_titles, rank) VALUES ('secure-delete', 1);
  CREATE TRIGGER conversations_inserted AFTER INSERT ON conversations BEGIN
    INSERT INTO conversation_titles (rowid, search_text) VALUES (new.key, new.search_text);
  END;
  CREATE TRIGGER conversations_retitled AFTER UPDATE OF search_text ON conversations
  WHEN old.search_text <> new.search_text BEGIN
    INSERT INTO conversation_titles (conversation_titles, rowid, search_text) VALUES ('delete', old.key, old.search_text);
    INSERT INTO conversation_titles (rowid, search_text) VALUES (new.key, new.search_text);
  END;
  CREATE TRIGGER conversations_deleted AFTER DELETE ON conversations BEGIN
    INSERT INTO conversation_titles (conversation_titles, rowid, search_text) VALUES ('delete', old.key, old.search_text);
    DELETE FROM conversation_words WHERE rowid = old.key;
  END`,
  `CREATE TRIGGER conversation_shares_to_account AFTER DELETE ON accounts BEGIN
    DELETE FROM conversation_shares WHERE target_type = 'user' AND target_id = old.id;
  END`,
  `DROP TRIGGER conversations_deleted;
  CREATE TRIGGER conversations_deleted AFTER DELETE ON conversations BEGIN
    INSERT INTO conversation_titles (conversation_titles, rowid, search_text) VALUES ('delete', old.key, old.search_text);
  END;
  DROP TABLE conversation_vectors;
  DROP TABLE conversation_words;
  CREATE INDEX conversations_by_project ON conversations (account_id, project_id) WHERE project_id NOT NULL`,
  // Title and date of an end-to-end encrypted conversation, which only its owner's browser can read.
  "ALTER TABLE conversations ADD COLUMN sealed_head TEXT",
  // Of a conversation that stayed encrypted when its owner gave the passphrase up: the salt of that passphrase.
  "ALTER TABLE conversations ADD COLUMN earlier_salt TEXT",
  // Unknown for those that were saved before.
  "ALTER TABLE conversations ADD COLUMN begun_at INTEGER",
  // Where the body begins, by which its versions are told apart: reading that off a large body takes long.
  `ALTER TABLE conversations ADD COLUMN revision TEXT;
  CREATE INDEX conversations_by_revision ON conversations (revision) WHERE revision NOT NULL;
  CREATE TABLE conversation_pieces (
    revision TEXT NOT NULL, part INTEGER NOT NULL, piece BLOB NOT NULL, UNIQUE (revision, part)
  ) STRICT`,
  // A conversation reaches the teams that its owner was in when it was promoted, and none that they join later.
  `ALTER TABLE conversations ADD COLUMN promoted_at TEXT;
  UPDATE conversations SET promoted_at = strftime('%Y-%m-%dT%H:%M:%fZ', 'now') WHERE scope <> 'private'`,
];
