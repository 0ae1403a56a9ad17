-- A record date is now the calendar day in UTC+8 instead of UTC; start-up computes the indices anew.
DELETE FROM geo_brand_indices;
DELETE FROM geo_emotion_indices;
DELETE FROM geo_preference_indices;
