/** The encryption functions of Google BigQuery. */
import type { FunctionEntry } from "../format.ts";

export const encryptionFunctions: readonly FunctionEntry[] = [
  {
    name: "AEAD.DECRYPT_BYTES",
    signature: "AEAD.DECRYPT_BYTES(keyset, ciphertext, additional_data) -> BYTES",
    description:
      "Decrypts a result of AEAD.ENCRYPT to bytes and fails unless the keyset and the additional data match.",
    example: "SELECT AEAD.DECRYPT_BYTES(keyset, encrypted_email, b'email') FROM customers",
    snippet: "AEAD.DECRYPT_BYTES($1, $2, $3)$0",
  },
  {
    name: "AEAD.DECRYPT_STRING",
    signature: "AEAD.DECRYPT_STRING(keyset, ciphertext, additional_data) -> STRING",
    description:
      "Decrypts a result of AEAD.ENCRYPT to text and fails unless the keyset and the additional data match.",
    example: "SELECT AEAD.DECRYPT_STRING(keyset, encrypted_email, 'email') FROM customers",
    snippet: "AEAD.DECRYPT_STRING($1, $2, $3)$0",
  },
  {
    name: "AEAD.ENCRYPT",
    signature: "AEAD.ENCRYPT(keyset, plaintext, additional_data) -> BYTES",
    description:
      "Encrypts a value with the primary key of a keyset and binds it to the additional data, so that equal inputs give different results.",
    example: "SELECT AEAD.ENCRYPT(keyset, email, 'email') FROM customers",
    snippet: "AEAD.ENCRYPT($1, $2, $3)$0",
  },
  {
    name: "DETERMINISTIC_DECRYPT_BYTES",
    signature: "DETERMINISTIC_DECRYPT_BYTES(keyset, ciphertext, additional_data) -> BYTES",
    description:
      "Decrypts a result of DETERMINISTIC_ENCRYPT to bytes and fails unless the keyset and the additional data match.",
    example: "SELECT DETERMINISTIC_DECRYPT_BYTES(keyset, encrypted_email, b'email') FROM customers",
    snippet: "DETERMINISTIC_DECRYPT_BYTES($1, $2, $3)$0",
  },
  {
    name: "DETERMINISTIC_DECRYPT_STRING",
    signature: "DETERMINISTIC_DECRYPT_STRING(keyset, ciphertext, additional_data) -> STRING",
    description:
      "Decrypts a result of DETERMINISTIC_ENCRYPT to text and fails unless the keyset and the additional data match.",
    example: "SELECT DETERMINISTIC_DECRYPT_STRING(keyset, encrypted_email, 'email') FROM customers",
    snippet: "DETERMINISTIC_DECRYPT_STRING($1, $2, $3)$0",
  },
  {
    name: "DETERMINISTIC_ENCRYPT",
    signature: "DETERMINISTIC_ENCRYPT(keyset, plaintext, additional_data) -> BYTES",
    description:
      "Encrypts a value with the primary key of a keyset and binds it to the additional data, so that equal inputs give equal results.",
    example: "SELECT DETERMINISTIC_ENCRYPT(keyset, email, 'email') FROM customers",
    snippet: "DETERMINISTIC_ENCRYPT($1, $2, $3)$0",
  },
  {
    name: "KEYS.ADD_KEY_FROM_RAW_BYTES",
    signature: "KEYS.ADD_KEY_FROM_RAW_BYTES(keyset, key_type, raw_key_bytes) -> BYTES",
    description:
      "Returns a keyset with a further key of the type AES_GCM or AES_CBC_PKCS, made from raw bytes.",
    example: "SELECT KEYS.ADD_KEY_FROM_RAW_BYTES(keyset, 'AES_GCM', raw_key) FROM customers",
    snippet: "KEYS.ADD_KEY_FROM_RAW_BYTES($1, '$2', $3)$0",
  },
  {
    name: "KEYS.KEYSET_CHAIN",
    signature: "KEYS.KEYSET_CHAIN(kms_resource_name, first_level_keyset) -> STRUCT",
    description:
      "Stands in for a keyset in the encryption functions, naming a wrapped keyset and the Cloud KMS key that unwraps it.",
    example:
      "SELECT AEAD.ENCRYPT(KEYS.KEYSET_CHAIN(@kms_key, @wrapped_keyset), email, 'email') FROM customers",
    snippet: "KEYS.KEYSET_CHAIN('$1', $2)$0",
  },
  {
    name: "KEYS.KEYSET_FROM_JSON",
    signature: "KEYS.KEYSET_FROM_JSON(json_keyset) -> BYTES",
    description: "Builds a keyset from its description in JSON text.",
    example: "SELECT KEYS.KEYSET_FROM_JSON(keyset_json) FROM customers",
    snippet: "KEYS.KEYSET_FROM_JSON($1)$0",
  },
  {
    name: "KEYS.KEYSET_LENGTH",
    signature: "KEYS.KEYSET_LENGTH(keyset) -> INT64",
    description: "Returns the number of keys in a keyset.",
    example: "SELECT KEYS.KEYSET_LENGTH(KEYS.NEW_KEYSET('AEAD_AES_GCM_256')); -- 1",
    snippet: "KEYS.KEYSET_LENGTH($1)$0",
  },
  {
    name: "KEYS.KEYSET_TO_JSON",
    signature: "KEYS.KEYSET_TO_JSON(keyset) -> STRING",
    description: "Writes a keyset, with its secret keys, as JSON text.",
    example: "SELECT KEYS.KEYSET_TO_JSON(keyset) FROM customers",
    snippet: "KEYS.KEYSET_TO_JSON($1)$0",
  },
  {
    name: "KEYS.NEW_KEYSET",
    signature: "KEYS.NEW_KEYSET(key_type) -> BYTES",
    description:
      "Creates a keyset with one new random key, of the type AEAD_AES_GCM_256 for AEAD.ENCRYPT or DETERMINISTIC_AEAD_AES_SIV_CMAC_256 for DETERMINISTIC_ENCRYPT.",
    example: "SELECT KEYS.NEW_KEYSET('AEAD_AES_GCM_256')",
    snippet: "KEYS.NEW_KEYSET('$1')$0",
  },
  {
    name: "KEYS.NEW_WRAPPED_KEYSET",
    signature: "KEYS.NEW_WRAPPED_KEYSET(kms_resource_name, key_type) -> BYTES",
    description: "Creates a keyset with one new key and returns it encrypted by a Cloud KMS key.",
    example: "SELECT KEYS.NEW_WRAPPED_KEYSET(@kms_key, 'AEAD_AES_GCM_256')",
    snippet: "KEYS.NEW_WRAPPED_KEYSET('$1', '$2')$0",
  },
  {
    name: "KEYS.REWRAP_KEYSET",
    signature:
      "KEYS.REWRAP_KEYSET(source_kms_resource_name, target_kms_resource_name, wrapped_keyset) -> BYTES",
    description: "Encrypts a wrapped keyset with another Cloud KMS key, without revealing it.",
    example: "SELECT KEYS.REWRAP_KEYSET(@old_kms_key, @new_kms_key, @wrapped_keyset)",
    snippet: "KEYS.REWRAP_KEYSET('$1', '$2', $3)$0",
  },
  {
    name: "KEYS.ROTATE_KEYSET",
    signature: "KEYS.ROTATE_KEYSET(keyset, key_type) -> BYTES",
    description: "Adds a new primary key to a keyset and keeps the old keys for decrypting.",
    example: "SELECT KEYS.ROTATE_KEYSET(keyset, 'AEAD_AES_GCM_256') FROM customers",
    snippet: "KEYS.ROTATE_KEYSET($1, '$2')$0",
  },
  {
    name: "KEYS.ROTATE_WRAPPED_KEYSET",
    signature: "KEYS.ROTATE_WRAPPED_KEYSET(kms_resource_name, wrapped_keyset, key_type) -> BYTES",
    description: "Adds a new primary key to a wrapped keyset and returns it wrapped again.",
    example: "SELECT KEYS.ROTATE_WRAPPED_KEYSET(@kms_key, @wrapped_keyset, 'AEAD_AES_GCM_256')",
    snippet: "KEYS.ROTATE_WRAPPED_KEYSET('$1', $2, '$3')$0",
  },
];
