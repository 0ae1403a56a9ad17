-- A record date is now the calendar day in UTC+8 instead of UTC, so start-up rebuilds the indices.
DELETE FROM geo_brand_indices;
DELETE FROM geo_emotion_indices;
DELETE FROM geo_preference_indices;
