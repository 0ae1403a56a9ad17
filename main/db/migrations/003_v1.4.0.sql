-- Preference counts are now kept per question type. The old ones mixed all types, so start-up rebuilds them.
ALTER TABLE geo_preference_indices ADD COLUMN question_type INTEGER NOT NULL DEFAULT 0;
DROP INDEX IF EXISTS idx_pi_brand_platform_channel_date;
CREATE UNIQUE INDEX IF NOT EXISTS idx_pi_brand_platform_channel_date
  ON geo_preference_indices (brand_id, platform_code, content_channel_id, question_type, record_date);
DELETE FROM geo_preference_indices;

-- References without a channel get the one whose domain is exactly the host of their address.
WITH addresses (id, after_scheme) AS (
  SELECT id, CASE
    WHEN ref_url LIKE 'https://%' THEN substr(ref_url, 9)
    WHEN ref_url LIKE 'http://%' THEN substr(ref_url, 8)
  END
  FROM search_result_refs
  WHERE content_channel_id IS NULL
)
UPDATE search_result_refs
SET content_channel_id = geo_content_channels.id
FROM addresses
JOIN geo_content_channels
  ON geo_content_channels.domain = substr(after_scheme, 1, instr(after_scheme || '/', '/') - 1)
WHERE search_result_refs.id = addresses.id;
